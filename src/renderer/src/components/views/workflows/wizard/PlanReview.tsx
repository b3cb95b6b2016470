/*
 * Lays out a generated plan for approval: its description, trigger, numbered steps and tools. It
 * keeps no state and changes nothing itself; the two buttons only report the decision to the
 * parent. A step without an agent is shown as needing one, while a missing tool is mentioned only
 * if the agent is missing, too.
 */
import type { PlanSummary } from '../../../../../../contract/index.ts'
import { Btn } from '../form/Btn.tsx'
import { Pane } from './forms.tsx'
import styles from './Wizard.module.css'

interface PlanReviewProps {
  plan: PlanSummary
  /**
   * Adds the warning that the draft's present steps will be deleted. The wizard sets it only when
   * the workflow being enhanced is still a draft.
   */
  replacesSteps: boolean
  onReject(): void
  onApprove(): void
}

/** Shows what is going to be built, and asks the user to agree. */
export function PlanReview({ plan, replacesSteps, onReject, onApprove }: PlanReviewProps) {
  // A triggerNote adds a second paragraph and highlights the trigger section; without one, the
  // section has no special style. An empty toolsUsed drops its section, heading included.
  const { description, triggerDisplay, triggerNote, steps, toolsUsed } = plan
  return (
    <Pane
      buttons={
        <>
          <Btn regId="workflows.not-right" variant="ghost" onClick={onReject}>
            Not right
          </Btn>
          <Btn regId="workflows.looks-good-build-it" onClick={onApprove}>
            Looks good, build it →
          </Btn>
        </>
      }
    >
      <h3 className="title">Review Plan</h3>
      <p>{description}</p>
      <section className={triggerNote ? styles.noted : undefined}>
        <h4 className="caption">Trigger</h4>
        <p>{triggerDisplay}</p>
        {triggerNote && <p>{triggerNote}</p>}
      </section>
      <section>
        <h4 className="caption">Steps</h4>
        {replacesSteps && (
          <p className={styles.warning}>They take the place of the draft’s steps, which are deleted.</p>
        )}
        <ol className={styles.steps}>
          {steps.map(({ name, action, agentName, capabilityName }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a plan never changes, and its steps have no ids
            <li key={index}>
              <span className="title">{`${index + 1}. ${name}`}</span>
              <p>{action}</p>
              <p className="second">
                {/* An agent that only writes needs no tool, so none is missing then. */}
                {`Agent: ${agentName ?? 'needs assignment'}`}
                {(capabilityName || !agentName) && ` · Tool: ${capabilityName ?? 'needs assignment'}`}
              </p>
            </li>
          ))}
        </ol>
      </section>
      {toolsUsed.length > 0 && (
        <section>
          <h4 className="caption">Tools / Capabilities</h4>
          <p>{toolsUsed.join(', ')}</p>
        </section>
      )}
    </Pane>
  )
}
