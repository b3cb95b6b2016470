import type { ActionQuestion } from '../../../../contract/index.ts'
import { STRANGERS } from '../../../../contract/workOf.ts'
import { ActionDetails } from '../../../shared/details/ActionDetails.tsx'
import styles from './StepQuestion.module.css'

interface StepQuestionProps {
  readonly question: ActionQuestion
  readonly taskId: string
  readonly surface: string
}

/** Says what a step is going to do in a service, perhaps in the words of a mail. */
export const StepQuestion = ({ question, taskId, surface }: StepQuestionProps) => (
  <div className={styles.question} data-tvk-work-of={STRANGERS}>
    <p className={styles.title} dir="auto">
      {question.title}
    </p>
    <ActionDetails {...question} regId={`${surface}.question.${taskId}`} surface={surface} />
  </div>
)
