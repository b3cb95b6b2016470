import { useIsPresent, useReducedMotion } from 'motion/react'
import * as m from 'motion/react-m'
import { type ReactNode, type RefObject, useEffect, useRef } from 'react'
import type { ProviderConfig } from '../../../../../contract/index.ts'
import type { AgentWizardState, Change } from '../record.ts'
import type { Applications } from '../useApplications.ts'
import styles from './Steps.module.css'

/** The properties of every step. */
export interface StepProps {
  record: AgentWizardState
  change: Change
  providers: readonly ProviderConfig[]
  applications: Applications
}

interface FrameProps {
  title: string
  /** The element of the whole wizard. A new step only takes the focus if it was inside of that. */
  within: RefObject<HTMLElement | null>
  children: ReactNode
}

/**
 * Finds a step's first control, which gets the focus. If the first group is still waiting for its rows, the step itself
 * gets it, so that Tab leads to them.
 */
const FIRST_CONTROL =
  ':scope > * > :first-child :is(input, select, textarea, button):enabled:not([tabindex="-1"])'

/** The frame around a step. A new one comes in from the right, and the old one leaves to the left. */
export function Step({ title, within, children }: FrameProps) {
  const body = useRef<HTMLElement>(null)
  const present = useIsPresent()
  const still = useReducedMotion()

  useEffect(() => {
    const focused = document.activeElement
    if (focused !== document.body && !within.current?.contains(focused)) return
    const first = body.current?.querySelector<HTMLElement>(FIRST_CONTROL)
    ;(first ?? body.current)?.focus({ preventScroll: true })
  }, [within])

  return (
    <m.section
      ref={body}
      className={styles.step}
      aria-label={title}
      tabIndex={-1}
      inert={!present}
      initial={{ opacity: 0, x: 24 }}
      animate={{ opacity: 1, x: 0 }}
      exit={{ opacity: 0, x: -24 }}
      transition={{ duration: still ? 0 : 0.18 }}
    >
      {children}
    </m.section>
  )
}
