import { useEffect, useRef } from 'react'
import { RegButton, type RegButtonProps } from '../../../shared/index.ts'

type WorkButtonProps = Omit<RegButtonProps, 'ref'> & { underWay: boolean }

/** A button that can't be pressed while its work is under way. A disabled button loses the focus: it comes back. */
export function WorkButton({ underWay, disabled, ...button }: WorkButtonProps) {
  const ref = useRef<HTMLButtonElement>(null)
  const worked = useRef(false)
  useEffect(() => {
    const isLost = document.activeElement === document.body
    if (worked.current && !underWay && isLost) ref.current?.focus({ preventScroll: true })
    worked.current = underWay
  }, [underWay])
  return <RegButton {...button} ref={ref} disabled={disabled || underWay} />
}
