import type { ComponentPropsWithRef } from 'react'
import { Icon } from './icons.tsx'

interface ErrorLineProps extends ComponentPropsWithRef<'p'> {
  /**
   * Keeps a screen reader from reading the line out when it appears: the error was there before, or is read out with
   * what is around it.
   */
  quiet?: boolean
}

/** What went wrong and what to do, under its cause; nothing while there is nothing to say. */
export function ErrorLine({ quiet, className = '', children, ...rest }: ErrorLineProps) {
  if (!children) return null
  return (
    <p {...rest} className={`error-line ${className}`} role={quiet ? undefined : 'alert'}>
      <Icon name="warning" size={16} />
      {children}
    </p>
  )
}
