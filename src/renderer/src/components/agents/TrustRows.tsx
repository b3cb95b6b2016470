/*
 * Draws the trust record that useTrust has read: the mode in a select, then a suggestion, the task
 * counts and the last decision where there are any. It holds no state. A choice goes to onChoose,
 * and the select shows the new mode once the record has been read again.
 */
import type { ReactNode } from 'react'
import type { Agent, TrustEvidence, TrustMode, TrustSuggestion } from '../../../../contract/index.ts'
import { capitalised, grouped, shortWhen } from '../../lib/wording.ts'
import { RegSelect } from '../controls/RegSelect.tsx'
import styles from './AgentCard.module.css'
import { MEANINGS, MODES } from './trustModes.ts'
import type { Trust } from './useTrust.ts'

/**
 * Semi lies in the middle, so it can be reached by a promotion or a demotion.
 */
const SUGGESTED: Readonly<Record<TrustSuggestion, TrustMode>> = {
  promote_to_semi: 'semi',
  promote_to_autonomous: 'autonomous',
  demote_to_semi: 'semi',
  demote_to_supervised: 'supervised',
}

const DECISIONS: Readonly<Record<TrustEvidence['decision'], string>> = {
  approved: 'Approved',
  rejected: 'Rejected',
  skipped: 'Skipped',
  overridden: 'Changed',
}

interface TrustRowsProps {
  agent: Agent
  trust: Trust
  onChoose(mode: TrustMode): unknown
}

/** How much the agent may do without asking, which the user decides, and what speaks for or against it. */
export function TrustRows({ agent: { id, name }, trust: { stats, done, last }, onChoose }: TrustRowsProps) {
  // The objections come from these stats, while done can be a larger count from the agent itself.
  const { trustMode, trustSuggestion, tasksCompleted, tasksApproved, tasksRejected } = stats
  // A task to which nobody has objected counts as approved.
  const objections = tasksCompleted - tasksApproved
  // With 50 completed and 47 approved this is ", 3 flagged", which the row puts after "62 done".
  // Without objections it is empty, and if done is 0 the row says "None yet" instead.
  const flagged = objections > 0 ? `, ${grouped(objections)} flagged` : ''
  return (
    <dl className={styles.trust}>
      <div>
        <dt>Trust</dt>
        <dd>
          <RegSelect
            regId={`app.trust-mode.${id}`}
            surface="app"
            label={`Trust in ${name}`}
            className={`field small ${styles.mode}`}
            value={trustMode}
            onChange={event => onChoose(event.target.value as TrustMode)}
          >
            {Object.entries(MODES).map(([mode, called]) => (
              <option key={mode} value={mode}>
                {called}
              </option>
            ))}
          </RegSelect>
        </dd>
        <dd className={styles.meaning}>{MEANINGS[trustMode]}</dd>
      </div>
      {trustSuggestion && <Row name="Suggested">{MODES[SUGGESTED[trustSuggestion]]}</Row>}
      <Row name="Tasks">{done > 0 ? `${grouped(done)} done${flagged}` : 'None yet'}</Row>
      {tasksRejected > 0 && <Row name="Rejected">{tasksRejected}</Row>}
      {last && (
        <Row name="Last" about={inWords(last.actionCategory)}>
          {DECISIONS[last.decision]} {shortWhen(last.createdAt)}
        </Row>
      )}
    </dl>
  )
}

/**
 * A second dd under the same term holds the text in about, with a title to read it in full.
 */
function Row({ name, about, children }: { name: string; about?: string; children: ReactNode }) {
  return (
    <div>
      <dt>{name}</dt>
      <dd>{children}</dd>
      {about && <dd title={about}>{about}</dd>}
    </div>
  )
}

/** A category such as "skill-install" as people read it: "Skill install". */
const inWords = (category: string): string =>
  capitalised(category.replaceAll(/[_-]+/g, ' ').replace(/^cu escalation:/, 'computer use: '))
