/*
 * Leads the user from a description to a stored workflow in a modal dialog. The generation hook
 * owns the current stage, the words hook owns what the user has typed, and this component draws
 * the stage and wires its buttons back to the generation. The words feed the generation and are
 * cleared once it reports a save. The same dialog serves for a new workflow and for enhancing an
 * existing one.
 */
import type { Workflow } from '../../../../../../contract/index.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { Icon } from '../../../../../shared/icons.tsx'
import { RegButton } from '../../../../../shared/index.ts'
import { Elapsed } from '../../../controls/Elapsed.tsx'
import { Modal } from '../../../layers/Modal.tsx'
import { Btn } from '../form/Btn.tsx'
import { DescriptionForm, Pane, QuestionsForm } from './forms.tsx'
import { PlanReview } from './PlanReview.tsx'
import { type Opening, useGeneration } from './useGeneration.ts'
import { useWords } from './useWords.ts'
import styles from './Wizard.module.css'

interface WizardProps {
  /**
   * Null keeps the dialog closed, though the component and its hooks still run. Without an
   * enhanced part, the wizard creates a new workflow.
   */
  opening: Opening | null
  /** Called when the draft has been stored, so that it can be opened. */
  onSaved(workflow: Workflow): void
  onClose(): void
}

/** Creates a workflow from a description, together with the user. */
export function Wizard({ opening, onSaved, onClose }: WizardProps) {
  const enhanced = opening?.enhanced?.workflow
  // The words go by the id of the workflow being enhanced, or by 'new' when there is none.
  const text = useWords(enhanced?.id ?? 'new')
  const { stage, ...generation } = useGeneration({
    opening,
    words: text.words,
    // The typed words have served their purpose here, so they are cleared in either case. Without
    // a workflow there is nothing to open, and the wizard just closes.
    onSaved(workflow) {
      text.clear()
      if (workflow) onSaved(workflow)
      else onClose()
    },
  })
  const title = enhanced ? `Enhance: ${enhanced.name}` : 'Generate Workflow'

  // Each case narrows the stage, which is why the plan and draft handlers can be given it whole,
  // with the data that belongs to it.
  function content() {
    switch (stage.at) {
      case 'form': {
        const form = {
          text,
          onGenerate: generation.runGenerate,
          // Only the Cancel button of the forms also cancels the words. The cross in the header
          // calls onClose alone.
          onCancel() {
            text.cancel()
            onClose()
          },
        }
        // Open questions take precedence over the description. Both forms share the same words, so
        // nothing is lost in moving between them.
        if (stage.questions.length > 0) return <QuestionsForm {...form} questions={stage.questions} />
        return <DescriptionForm {...form} isChange={enhanced !== undefined} />
      }
      case 'work':
        return (
          <div className={`${styles.body} ${styles.work}`} role="status">
            <span>{stage.doing}</span>
            <span className="value">
              <Elapsed since={stage.since} />
            </span>
          </div>
        )
      case 'plan':
        return (
          <PlanReview
            plan={stage.plan}
            replacesSteps={enhanced?.status === 'draft'}
            onReject={generation.describeAnew}
            onApprove={() => void generation.approvePlan(stage)}
          />
        )
      // Reached when something needs the user's judgement. Differences from the plan decide the
      // heading even if there are open points as well. The Set below merges a finding that is in
      // both lists, which also keeps the React keys unique.
      case 'draft':
        return (
          <Pane
            buttons={
              <>
                <Btn
                  regId="workflows.regenerate"
                  variant="ghost"
                  onClick={() => generation.reviewAgain(stage)}
                >
                  Regenerate
                </Btn>
                <Btn regId="workflows.proceed-anyway" onClick={() => void generation.proceedAnyway(stage)}>
                  Proceed anyway
                </Btn>
              </>
            }
          >
            <h3 className={`title ${styles.warning}`}>
              {stage.differences.length > 0
                ? '⚠ Generated workflow differs from approved plan'
                : '⚠ Some points are left for you to settle'}
            </h3>
            <ul className={styles.findings}>
              {[...new Set([...stage.differences, ...stage.open])].map(finding => (
                <li key={finding}>{`• ${finding}`}</li>
              ))}
            </ul>
          </Pane>
        )
      case 'error':
        return (
          <Pane
            buttons={
              <Btn regId="workflows.try-again" onClick={generation.tryAgain}>
                Try again
              </Btn>
            }
          >
            <ErrorLine>{`Error: ${stage.error}`}</ErrorLine>
          </Pane>
        )
    }
  }

  // The dialog counts as a decision during work, plan and draft, and in the form once there are
  // questions. The plain description and an error don't count.
  return (
    <Modal
      open={opening !== null}
      label={title}
      layer="dialog"
      width={560}
      opener={enhanced ? 'workflows.enhance' : 'workflows.generate-a-workflow-from-descripti'}
      isDecision={stage.at !== 'error' && (stage.at !== 'form' || stage.questions.length > 0)}
      keepsTexts
      onClose={onClose}
    >
      <header className={styles.head}>
        <h2 className={styles.title}>{title}</h2>
        <RegButton
          regId="workflows.close-generator"
          surface="workflows"
          label="Close"
          className="icon-button"
          onClick={onClose}
        >
          <Icon name="cross" size={16} />
        </RegButton>
      </header>
      {content()}
    </Modal>
  )
}
