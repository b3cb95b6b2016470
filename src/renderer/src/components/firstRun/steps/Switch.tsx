import styles from './steps.module.css'

/** Drawn only: the row or button around it is the control. */
export const Switch = ({ on }: { on: boolean }) => (
  <span className={styles.switch} data-on={on || undefined} aria-hidden="true" />
)
