import type { ComponentType } from 'react'
import { BootSequence } from '../boot/BootSequence.tsx'
import { FirstRun } from '../firstRun/FirstRun.tsx'
import { AuthRing } from '../signIn/AuthRing.tsx'

export interface GateProps {
  /** Called when the gate is passed, or at once when it has nothing to ask. */
  onComplete(): void
  /** As `onComplete`, and says who the operator is. */
  onAuthenticated(name: string): void
}

/** What stands before the working layout at every launch, in this order. Each covers the whole window. */
export const gates: readonly ComponentType<GateProps>[] = [BootSequence, AuthRing, FirstRun]
