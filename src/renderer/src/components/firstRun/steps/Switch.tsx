/** Drawn only: the row or button around it is the control. */
export const Switch = ({ on }: { on: boolean }) => (
  <span className="toggle" data-on={on || undefined} aria-hidden="true" />
)
