/*
 * Tells the user that a workflow is still a draft, and lets them activate or discard it. Saving is
 * blocked while a step carries a suggested agent or action; after that it promotes the draft and
 * hands the stored workflow to the parent. Discarding asks first, then deletes the draft and tells
 * the parent. If either call fails, the parent's callback isn't reached, so what it shows changes
 * only after the stored data did.
 */
import { useState } from 'react'
import type { Workflow, WorkflowStep } from '../../../../../../contract/index.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { useAction } from '../../../../../shared/index.ts'
import { Confirmation } from '../../../layers/Confirmation.tsx'
import { Btn } from '../form/Btn.tsx'
import { NEEDS_TRIGGER } from '../wizard/texts.ts'
import styles from './WorkflowDetail.module.css'

interface DraftBannerProps {
  workflow: Workflow
  steps: readonly WorkflowStep[]
  allWorkflows: readonly Workflow[]
  onUpdated(workflow: Workflow): void
  onDeleted(): void
}

/** Says that a workflow can't run yet. The user first has to confirm what was suggested. */
export function DraftBanner({ workflow, steps, allWorkflows, onUpdated, onDeleted }: DraftBannerProps) {
  const [asking, setAsking] = useState(false)
  // With no steps at all this is true, since some finds nothing in an empty list.
  const isConfirmed = !steps.some(step => step.agentSuggested || step.capabilitySuggested)
  // Undefined if the draft isn't a fork or its original isn't in the list. Both sentences about
  // the original are then left out.
  const original = allWorkflows.find(({ id }) => id === workflow.forkedFromWorkflowId)
  const saving = useAction(async () => {
    // The button is disabled in this state too, but the check here holds however the action is
    // started.
    if (!isConfirmed) {
      const error = 'Some steps still have a suggested agent or action, which only the user confirms.'
      return { ok: false, error } as const
    }
    const stored = await window.tavik.workflows.promote(workflow.id)
    if (!stored) return { ok: false, error: 'The workflow could not be activated. Try again.' } as const
    // The parent gets what promote returned, not the prop, which still describes the draft.
    onUpdated(stored)
    return { ok: true } as const
  })
  return (
    <div className={styles.banner}>
      <span className={styles.draft}>⚠ Draft — not yet active</span>
      <span className="second">
        {isConfirmed
          ? 'All steps confirmed. Save to activate this workflow.'
          : 'First confirm what was suggested: open each highlighted step, and save it.'}
        {original?.triggerType === 'external_event' && workflow.triggerType !== 'external_event' && (
          <strong> {NEEDS_TRIGGER}.</strong>
        )}
        {original &&
          original.triggerType !== 'manual' &&
          ` The workflow that it improves goes on starting by itself${workflow.triggerType === 'manual' ? '' : ', too,'} until you delete it.`}
      </span>
      <ErrorLine>{saving.error}</ErrorLine>
      <Btn
        regId="workflows.save-workflow"
        className={styles.push}
        title={isConfirmed ? 'Save and activate this workflow' : 'Open and save all highlighted steps first'}
        disabled={!isConfirmed || saving.underWay}
        onClick={saving.run}
      >
        Save workflow
      </Btn>
      <Btn regId="workflows.discard" variant="ghost" onClick={() => setAsking(true)}>
        Discard
      </Btn>
      <Confirmation
        open={asking}
        regId="workflows.discard"
        title="Discard this draft?"
        action="Discard"
        onConfirm={async () => {
          // A failure is handed back to the dialog as a result, and onDeleted is skipped, so the
          // draft stays open.
          if (!(await window.tavik.workflows.deleteDraft(workflow.id))) return NOT_DISCARDED
          onDeleted()
        }}
        onClose={() => setAsking(false)}
      >
        <strong>This cannot be undone.</strong>
      </Confirmation>
    </div>
  )
}

const NOT_DISCARDED = { ok: false, error: 'The draft could not be discarded. Try again.' }
