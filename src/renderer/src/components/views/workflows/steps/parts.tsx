/*
 * Holds what the step forms share: the choice of an agent, and the row that saves, undoes or
 * deletes. Saving writes the patch, then lets the form draw its connections, and drops the unsaved
 * edits only if both worked. The edits live in the store behind useEdits, by step id, so the row
 * and the form see the same ones.
 */
import { useState } from 'react'
import type { Agent, StepPatch } from '../../../../../../contract/index.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { isDriven, useAction } from '../../../../../shared/index.ts'
import { grouped } from '../../../../lib/wording.ts'
import { passFocus } from '../../../controls/passFocus.ts'
import { Confirmation } from '../../../layers/Confirmation.tsx'
import type { Outcome } from '../detail/useDrawing.ts'
import { Btn } from '../form/Btn.tsx'
import { Sel } from '../form/fields.tsx'
import { refusalFor, useEdits, useUnsaved } from './edits.ts'
import type { StepConfigProps } from './StepConfig.tsx'
import styles from './steps.module.css'

interface AgentSelectProps {
  regId: string
  agents: readonly Agent[]
  value: string
  onChange(id: string): void
}

/**
 * A value that is no agent's id gets an option of its own, so the select has one to show: '' reads
 * “Nobody yet”, another id “An agent that was deleted”. Once an existing agent is chosen, that
 * option is gone.
 */
export const AgentSelect = ({ agents, ...select }: AgentSelectProps) => (
  <Sel {...select} label="Agent">
    {!agents.some(({ id }) => id === select.value) && (
      <option value={select.value}>{select.value ? 'An agent that was deleted' : 'Nobody yet'}</option>
    )}
    {agents.map(({ id, icon, name }) => (
      <option key={id} value={id}>
        {`${icon} ${name}`}
      </option>
    ))}
  </Sel>
)

type Shared = 'step' | 'runs' | 'isAtWork' | 'tools' | 'onDeleted'

interface SaveRowProps extends Pick<StepConfigProps, Shared> {
  regIds: readonly [save: string, remove: string]
  patch: StepPatch
  /** Draws what has changed of its connections. */
  onSaved(): Promise<Outcome> | undefined
}

export function SaveRow(props: SaveRowProps) {
  const { step, runs, isAtWork, tools, regIds, patch, onSaved, onDeleted } = props
  const [asking, setAsking] = useState(false)
  const { forget } = useEdits(step.id)
  const isUnsaved = useUnsaved().has(step.id)
  // Only a step without runs, unsaved edits and instruction is deleted at once; otherwise Delete
  // asks first.
  const wouldLose = runs > 0 || isUnsaved || step.instructionTemplate !== ''
  /** If the user saves the step, suggestions count as confirmed; the chief can't confirm them. */
  const saving = useAction(async (isUser: boolean) => {
    const suggested = isUser ? { agentSuggested: false, capabilitySuggested: false } : {}
    const updated = await tools.updateSteps(new Map([[step.id, { ...patch, ...suggested }]]))
    // Connections are drawn only after the patch was saved. If onSaved gives undefined, there was
    // nothing to draw and the result of the patch stands.
    const outcome = updated.ok ? ((await onSaved()) ?? updated) : updated
    // After a failure the edits stay, so that saving can be tried again. What was typed during the
    // save stays too, since forget removes only the entry that its own render knew.
    if (outcome.ok) forget()
    return outcome
  })
  const deleting = useAction(async () => {
    const deleted = await tools.deleteStep(step.id)
    if (deleted.ok) {
      forget()
      onDeleted()
    }
    return deleted
  })
  return (
    <>
      {(step.agentSuggested || step.capabilitySuggested) && (
        <p className={styles.warning}>⚠ This step was suggested. Save it to confirm.</p>
      )}
      {isAtWork && (
        <p className={`second ${styles.hint}`}>
          This step is at work now. What you save counts from its next run on.
        </p>
      )}
      <div className={styles.save}>
        <Btn
          regId={regIds[0]}
          aria-disabled={saving.underWay}
          onClick={event => {
            // A press by the user brings a React event with a nativeEvent; a call without one
            // counts as the chief's, and is refused while the user has unsaved changes.
            const isUser = event.nativeEvent !== undefined
            const refusal = isUser ? undefined : refusalFor(step.id)
            // A button that is only aria-disabled still gets clicks, so a second press during a
            // save has to be ignored here.
            return refusal ?? (saving.underWay ? undefined : saving.run(isUser))
          }}
        >
          {saving.underWay ? 'Saving…' : 'Save'}
        </Btn>
        {isUnsaved && !saving.underWay && (
          <Btn
            regId="workflows.undo"
            variant="ghost"
            onClick={() => {
              const refusal = isDriven() ? refusalFor(step.id) : undefined
              if (refusal) return refusal
              forget()
              // This button disappears once nothing is unsaved, so the focus moves on to Save.
              passFocus(regIds[0])
            }}
          >
            Undo changes
          </Btn>
        )}
        <Btn
          regId={regIds[1]}
          variant="danger"
          onClick={() => (wouldLose ? setAsking(true) : deleting.run())}
        >
          Delete
        </Btn>
      </div>
      <ErrorLine className={styles.hint}>{saving.error ?? deleting.error}</ErrorLine>
      <Confirmation
        open={asking}
        regId={regIds[1]}
        title={`Delete step “${step.name}”?`}
        action="Delete"
        onConfirm={deleting.run}
        onClose={() => setAsking(false)}
      >
        {runs === 1 && 'A run has come to it: that is cancelled. '}
        {runs > 1 && `${grouped(runs)} runs have come to it: they are cancelled. `}
        <strong>This cannot be undone.</strong>
      </Confirmation>
    </>
  )
}
