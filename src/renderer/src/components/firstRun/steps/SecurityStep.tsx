/*
 * Offers the biometric unlock if the device has one, and otherwise explains that the password will
 * be asked for. The choice is held by the parent, while `PermissionsAndCuBlock` loads and stores
 * its own state and shares nothing with this step. Nothing here blocks the button, so the user can
 * go on whatever is switched on or off.
 */
import { RegClickable } from '../../../../shared/index.ts'
import { Next, Step, Text } from '../Step.tsx'
import type { Device } from '../useDevice.ts'
import { PermissionsAndCuBlock } from './PermissionsAndCuBlock.tsx'
import { Switch } from './Switch.tsx'
import styles from './steps.module.css'

interface SecurityStepProps {
  device: Device
  biometricEnabled: boolean
  /**
   * Gets the opposite of the current `biometricEnabled`. The row keeps no copy, so it changes only
   * once the parent passes the new value back.
   */
  onBiometricEnabled(enabled: boolean): void
  onComplete(): void
}

export function SecurityStep({
  device,
  biometricEnabled,
  onBiometricEnabled,
  onComplete,
}: SecurityStepProps) {
  // The label is needed in both cases, as the sentence about a missing biometric unlock names it
  // too.
  const { biometricAvailable, biometricLabel } = device
  return (
    <Step
      title="SECURITY"
      actions={
        <Next regId="onboarding.go-online" good onClick={onComplete}>
          GO ONLINE →
        </Next>
      }
    >
      {biometricAvailable ? (
        <>
          <Text>
            This device supports {biometricLabel}. Enable it to unlock DuvevOV instantly on launch — no
            password required.
          </Text>
          <RegClickable
            regId="onboarding.toggle-biometric-unlock-enabled"
            surface="onboarding"
            label={biometricLabel}
            selected={biometricEnabled}
            className={styles.switchRow}
            onClick={() => onBiometricEnabled(!biometricEnabled)}
          >
            <span>
              <span className="title">{biometricLabel}</span>
              <span className="caption">
                {biometricEnabled ? 'ENABLED — ACTIVE ON NEXT LAUNCH' : 'DISABLED — PASSWORD REQUIRED'}
              </span>
            </span>
            <Switch on={biometricEnabled} />
          </RegClickable>
        </>
      ) : (
        <Text>
          {biometricLabel} is not available on this device. You will authenticate with your password on each
          launch.
        </Text>
      )}
      <PermissionsAndCuBlock />
    </Step>
  )
}
