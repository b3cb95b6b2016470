/*
 * Draws one approval as a list item, whether it still waits for an answer or is kept to be looked
 * up. The kind of the entry decides which controls it gets: answers for workflow steps, stored
 * skills for an acquisition, or a card from the teaching table. Those parts receive the entity's
 * id, and the callbacks tell the owner of the list when the user starts to act or has dismissed
 * something.
 */
import type { ReactNode } from 'react'
import type { ApprovalItem } from '../../../../../contract/index.ts'
import { nameOfOrigin } from '../../../../../contract/naming.ts'
import { STRANGERS } from '../../../../../contract/workOf.ts'
import { ActionDetails } from '../../../../shared/details/ActionDetails.tsx'
import { ErrorLine, hasSlippedUnder, RegButton, StateGlyph, useAction } from '../../../../shared/index.ts'
import { when } from '../../../lib/wording.ts'
import { StoredAcquisition } from '../../chat/skills/StoredAcquisition.tsx'
import { openTask } from '../../task/openTask.ts'
import { CurriculumGateCard } from '../../teaching/CurriculumGateCard.tsx'
import { FailureChoiceCard } from '../../teaching/FailureChoiceCard.tsx'
import { SpotCheckCard } from '../../teaching/SpotCheckCard.tsx'
import { TrustProposalCard } from '../../teaching/TrustProposalCard.tsx'
import styles from './Approvals.module.css'
import { HandedOn } from './HandedOn.tsx'
import { StepAnswers } from './StepAnswers.tsx'

/** Approvals about what agents learn have cards of their own. */
const TEACHING: Readonly<Record<string, (props: { id: string }) => ReactNode>> = {
  'curriculum-ratification': ({ id }) => <CurriculumGateCard curriculumId={id} isPlain />,
  'curriculum-failure-choice': ({ id }) => <FailureChoiceCard moduleRunId={id} isPlain />,
  'spot-check': ({ id }) => <SpotCheckCard checkId={id} />,
  'graduation-trust-proposal': ({ id }) => <TrustProposalCard curriculumId={id} />,
}

interface ApprovalEntryProps {
  entry: ApprovalItem
  /** Whether it has been decided, and is only shown so that it can be looked up. */
  isResolved: boolean
  /** Called when the user begins to do something with the entry. */
  onUse(): void
  /**
   * Called only for skill acquisitions, after the dismissal has gone through.
   */
  onDismissed(): void
}

export function ApprovalEntry({ entry, isResolved, onUse, onDismissed }: ApprovalEntryProps) {
  // What `entity_id` points to depends on the kind: a task for workflow steps, a curriculum,
  // module run or check for the teaching cards, and an acquisition for skills. Pass it only to the
  // part that fits the kind.
  const { kind, entity_id: entityId, summary, pending, created_at: at } = entry
  const isDecision = kind === 'workflow-decision'
  // A decision is a step too. For 'workflow-decision' both flags are true, so it gets the link to
  // its task and the step's answers, which are told that it is a decision.
  const isStep = kind === 'workflow-step' || isDecision
  const isSkills = kind === 'skill-acquisition'
  const startedBy = nameOfOrigin(entry)
  // Undefined for a kind that the table doesn't list, although its type doesn't say so. The check
  // before it is rendered is therefore needed.
  const Teaching = TEACHING[kind]
  const dismiss = useAction(async () => {
    // If this rejects, `onDismissed` isn't called, and the entry stays with the error under it.
    await window.tavik.approvals.dismissAcquisition(entityId)
    onDismissed()
  })

  // `pending` and `isResolved` are separate. The first controls the lamp and the Dismiss button,
  // the second swaps the controls for the outcome. An entry with neither set still shows its
  // controls, without the lamp.
  return (
    <li
      className={`${styles.entry} ${pending ? 'lamp waiting' : ''}`}
      data-resolved={isResolved || undefined}
      onClickCapture={event => {
        // This runs in the capture phase, before the handlers of the buttons inside. Stopping the
        // event here therefore keeps a slipped click from pressing them, and such a click doesn't
        // count as use either.
        if (hasSlippedUnder(event)) event.stopPropagation()
        else if (!isResolved) onUse()
      }}
    >
      {pending ? <StateGlyph state="waiting" /> : <span />}
      {isStep ? (
        <RegButton
          id={entry.id}
          regId={`approvals.open.${entityId}`}
          surface="approvals"
          className={`title ${styles.summary}`}
          data-tvk-work-of={entry.agentId}
          onClick={() => openTask(entityId)}
        >
          {summary}
        </RegButton>
      ) : (
        <h3 className={`title ${styles.summary}`} data-tvk-work-of={entry.agentId}>
          {summary}
        </h3>
      )}
      <div className={styles.aside}>
        <time className="value" dateTime={at}>
          {when(at)}
        </time>
        {isSkills && pending && (
          <RegButton
            regId={`approvals.dismiss-installs-nothing-rejects-n.${entityId}`}
            surface="approvals"
            className="button small bare"
            title="Installs nothing, and rejects no skill"
            disabled={dismiss.underWay}
            onClick={dismiss.run}
          >
            Dismiss
          </RegButton>
        )}
      </div>
      {startedBy && (
        <p
          className={`second ${styles.detail}`}
          dir="auto"
          data-tvk-work-of={`${entry.agentId} ${STRANGERS}`}
        >
          {startedBy}
        </p>
      )}
      {isResolved && entry.outcome && (
        <p className={`second ${styles.detail}`} data-tvk-work-of={entry.agentId}>
          {entry.outcome}
        </p>
      )}
      {!isResolved && (
        <div className={styles.decision} data-tvk-work-of={entry.agentId}>
          {entry.question && (
            <ActionDetails {...entry.question} regId={`approvals.question.${entityId}`} surface="approvals" />
          )}
          {entry.input && <HandedOn taskId={entityId} beginning={entry.input} />}
          <ErrorLine>{dismiss.error}</ErrorLine>
          {isStep && (
            <StepAnswers
              // Why the last answer failed may be mended by now.
              key={entry.corrected}
              taskId={entityId}
              corrected={entry.corrected}
              describedBy={entry.id}
              isDecision={isDecision}
              isWaiting={pending}
            />
          )}
          {isSkills && <StoredAcquisition id={entityId} isPlain />}
          {Teaching && <Teaching id={entityId} />}
          {entry.sessionScoped && <p className="second">Answer it in the window that asks.</p>}
        </div>
      )}
    </li>
  )
}
