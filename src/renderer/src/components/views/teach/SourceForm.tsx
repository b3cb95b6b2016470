/*
 * Lets the user pair a hired agent with a subject and asks for study material on it. Both inputs
 * live in a module-level value, so they outlast the component, and each change spreads the current
 * draft so that the other input is kept. Submitting checks the learner and then the subject, and
 * only then sends the request through `untilBegun`, so the action settles once the work has begun
 * and doesn't wait for its result.
 */
import { ErrorLine } from '../../../../shared/ErrorLine.tsx'
import { RegButton, RegField, useAction } from '../../../../shared/index.ts'
import { createValue } from '../../../lib/value.ts'
import { RegSelect } from '../../controls/RegSelect.tsx'
import { roster } from '../../records/roster.ts'
import { useRecords } from '../../records/useRecords.ts'
import styles from './TeachView.module.css'
import { untilBegun } from './useTeaching.ts'

/** What the user has filled in. It is kept while another view is shown. */
const draft = createValue({ agentId: '', domain: '' })

/** The form for who is to learn what. The HR agent then looks for public study material. */
export function SourceForm() {
  const { agents } = useRecords()
  const { hired } = roster(agents.value ?? [])
  const { agentId, domain } = draft.useValue()
  // Without a stored id the first hired agent learns. A stored id that is no longer among the
  // hired gives undefined and doesn't fall back to the first, so nobody is taught by mistake and
  // the user has to choose again.
  const learner = agentId ? hired.find(({ id }) => id === agentId) : hired[0]
  const sourcing = useAction(async () => {
    const subject = domain.trim()
    if (!learner) return { ok: false, error: 'Only hired agents can learn. Choose or hire one first.' }
    if (!subject) return { ok: false, error: 'Write what the agent is to learn.' }
    const answer = await untilBegun(window.tavik.education.generate(learner.id, subject))
    // A rejected request skips this line, so the subject stays in the field for another try. The
    // draft is read anew because it may have changed during the wait.
    draft.set({ ...draft.get(), domain: '' })
    return answer
  })

  return (
    <form className={styles.form} onSubmit={event => event.preventDefault()}>
      <RegSelect
        regId="teach.agent"
        surface="teach"
        label="Who learns"
        className="field"
        value={learner?.id ?? ''}
        onChange={({ target: { value: chosen } }) => {
          // The chief can enter any agent, so this is checked.
          if (!hired.some(({ id }) => id === chosen)) {
            return { ok: false, error: 'Only hired agents can learn.' }
          }
          draft.set({ ...draft.get(), agentId: chosen })
        }}
      >
        {!learner && <option value="">{hired.length > 0 ? 'Choose an agent' : 'No agent yet'}</option>}
        {hired.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </RegSelect>
      <RegField
        regId="teach.domain"
        surface="teach"
        label="Subject to learn"
        className="field"
        placeholder="Subject"
        data-tvk-work-of={domain ? learner?.id : undefined}
        value={domain}
        onChange={event => draft.set({ ...draft.get(), domain: event.target.value })}
      />
      <RegButton
        regId="teach.source"
        surface="teach"
        className="button"
        type="submit"
        disabled={!learner}
        onClick={sourcing.run}
      >
        Find sources
      </RegButton>
      <ErrorLine className={styles.formError}>{sourcing.error}</ErrorLine>
    </form>
  )
}
