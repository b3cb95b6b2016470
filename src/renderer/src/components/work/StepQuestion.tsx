import { STRANGERS } from '../../../../contract/workOf.ts'
import styles from './StepQuestion.module.css'

/** Says what a step is going to do in a service, perhaps in the words of a mail. It stands beside the buttons that allow that. */
export const StepQuestion = ({ children }: { children: string | undefined }) =>
  children ? (
    <span className={`nowheel ${styles.question}`} dir="auto" data-tvk-work-of={STRANGERS}>
      {children}
    </span>
  ) : null
