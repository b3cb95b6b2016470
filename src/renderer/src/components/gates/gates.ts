import type { ComponentType } from 'react'
import { BootSequence } from '../boot/BootSequence.tsx'
import { FirstRun } from '../firstRun/FirstRun.tsx'
import { AuthRing } from '../signIn/AuthRing.tsx'

export interface GateProps {
  /** Called when the gate is passed. If it has nothing to ask, that is at once. */
  onComplete(): void
  /** As `onComplete`, with the operator's name. */
  onAuthenticated(name: string): void
}

/**
 * The gates before the working layout, in their order. They are shown at every start, and each covers the whole window.
 */
export const gates: readonly ComponentType<GateProps>[] = [BootSequence, AuthRing, FirstRun]
