import styles from './StepQuestion.module.css'

/** What a step is about to do in a service, beside the buttons that let it. */
export const StepQuestion = ({ children }: { children: string | undefined }) =>
  children ? (
    <span className={`nowheel ${styles.question}`} dir="auto">
      {children}
    </span>
  ) : null
