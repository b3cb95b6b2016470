import styles from './StepQuestion.module.css'

/** Says what a step is going to do in a service. It stands beside the buttons that allow that. */
export const StepQuestion = ({ children }: { children: string | undefined }) =>
  children ? (
    <span className={`nowheel ${styles.question}`} dir="auto">
      {children}
    </span>
  ) : null
