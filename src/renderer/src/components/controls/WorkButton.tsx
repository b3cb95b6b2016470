import { useLayoutEffect, useRef } from 'react'
import { RegButton, type RegButtonProps } from '../../../shared/index.ts'

type WorkButtonProps = Omit<RegButtonProps, 'ref'> & { underWay: boolean }

/** A button that can't be pressed while its work is under way. A disabled button loses the focus: it comes back. */
export function WorkButton({ underWay, disabled, ...button }: WorkButtonProps) {
  const ref = useRef<HTMLButtonElement>(null)
  const hadFocus = useRef(false)
  // Several buttons can wait for the same work. Which of them was pressed is seen only before the browser draws.
  useLayoutEffect(() => {
    const { activeElement, body } = document
    if (hadFocus.current && activeElement === body) ref.current?.focus({ preventScroll: true })
    hadFocus.current = underWay && activeElement === ref.current
  }, [underWay])
  return <RegButton {...button} ref={ref} disabled={disabled || underWay} />
}
