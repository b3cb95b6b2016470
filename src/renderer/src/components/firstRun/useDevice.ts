/*
 * Reads the workspace root and the biometric unlock once, when the component mounts. The two
 * requests run independently, so one can fail with a warning while the other still fills in its
 * part.
 */
import { useEffect, useState } from 'react'
import { biometricMechanismLabel } from '../../lib/platform.ts'

/** What the steps have to know about this computer. If it can't be read, it stays unknown. */
export interface Device {
  readonly wsRoot: string
  readonly biometricAvailable: boolean
  readonly biometricLabel: string
}

export function useDevice(): Device {
  const [wsRoot, setWsRoot] = useState('')
  // The platform's own label stands until unlock is reported as available, and stays if it isn't.
  const [biometric, setBiometric] = useState({ available: false, label: biometricMechanismLabel() })

  useEffect(() => {
    const { auth, workspaces } = window.tavik
    const unknown = (error: unknown) => console.warn('[Onboarding] unknown of this computer:', error)
    workspaces.list().then(({ activeRoot }) => setWsRoot(activeRoot), unknown)
    auth.isBiometricUnlockAvailable().then(({ available, label }) => {
      if (available) setBiometric({ available, label })
    }, unknown)
  }, [])

  return { wsRoot, biometricAvailable: biometric.available, biometricLabel: biometric.label }
}
