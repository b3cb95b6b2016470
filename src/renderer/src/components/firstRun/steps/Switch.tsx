/** Only shows the state. The row or button around it can be pressed. */
export const Switch = ({ on }: { on: boolean }) => (
  <span className="toggle" data-on={on || undefined} aria-hidden="true" />
)
