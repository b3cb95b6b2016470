import type { ComponentPropsWithRef } from 'react'
import { Icon } from './icons.tsx'

interface ErrorLineProps extends ComponentPropsWithRef<'p'> {
  /** Not read out when it appears: it was there before, or what stands around it is read out. */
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
