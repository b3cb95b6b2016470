/*
 * Reads two things independently through the preload bridge, the system's permissions and the
 * user's consent to computer use, and shows each in its own group. A failure to read the
 * permissions therefore doesn't hide the consent switch. The switch writes its change at once,
 * without waiting for the step around it to be completed, and takes no props from it. RE-CHECK
 * asks for both again, since either can change outside this block.
 */
import { ErrorLine, RegButton, useAction, useRequest } from '../../../../shared/index.ts'
import { whyNoComputerUse } from '../../../lib/platform.ts'
import { Group, Text } from '../Step.tsx'
import { Switch } from './Switch.tsx'
import styles from './steps.module.css'

/** What the system lets the application do, and whether the user lets models work on the screen at all. */
export function PermissionsAndCuBlock() {
  const { computerUse } = window.tavik.governance
  const permissions = useRequest(() => window.tavik.control.diagPermissions())
  const consent = useRequest(() => computerUse.getEnabled())
  // Without an answer, consent counts as not given, so the switch shows OFF until the real state
  // is there.
  const enabled = consent.value ?? false
  // The switch takes over what `setEnabled` answers, not what was asked for, so it shows the state
  // that really holds. If the call fails, `replace` isn't reached: the switch stays as it was and
  // the error appears below it.
  const toggle = useAction(async () => consent.replace(await computerUse.setEnabled(!enabled)))

  const { value: perms } = permissions
  // Tells a request that ended without a value from one still under way. Both lack `perms`, but
  // only the first gets the sentence that the permissions can't be read.
  const unknown = !perms && !permissions.underWay
  return (
    <>
      <Group caption="SYSTEM PERMISSIONS (LIVE STATE)">
        {!perms && (
          <p className={`second ${styles.line}`}>
            {unknown
              ? "They can't be read on this computer yet. Only computer use needs them."
              : 'reading real permission state…'}
          </p>
        )}
        {perms && (
          <>
            <Permission
              name="ACCESSIBILITY"
              granted={perms.accessibility}
              detail={perms.accessibility ? 'granted' : 'not granted — needed only for computer-use'}
            />
            <Permission
              name="SCREEN RECORDING"
              granted={perms.screenRecording === 'granted'}
              detail={perms.screenRecording}
            />
            <RegButton
              regId="onboarding.re-check"
              surface="onboarding"
              className={`button small ${styles.recheck}`}
              onClick={() => Promise.all([permissions.again(), consent.again()])}
            >
              RE-CHECK
            </RegButton>
          </>
        )}
      </Group>
      <Group caption="COMPUTER USE — HONEST CONSENT">
        <Text>
          {whyNoComputerUse() ??
            'When enabled, an AI model can see your screen and use your mouse and keyboard. What you plainly ask for begins at once: its vendor gets pictures of your screen. You are asked before it clicks or types, and can stop it at any moment. Leave this OFF and everything else still works — enable it later in Settings → Governance.'}
        </Text>
        <RegButton
          regId="onboarding.ctrl-2"
          surface="onboarding"
          aria-pressed={enabled}
          className={`${styles.switchRow} ${styles.consent}`}
          onClick={toggle.run}
        >
          {enabled ? 'COMPUTER USE: ENABLED' : 'COMPUTER USE: OFF (RECOMMENDED TO START)'}
          <Switch on={enabled} />
        </RegButton>
        <ErrorLine>{toggle.error}</ErrorLine>
      </Group>
    </>
  )
}

/**
 * `granted` sets the mark and the styling, while `detail` is free text beside it. Screen recording
 * comes as a word, and only 'granted' fills the mark; other words are shown as they are with '○'.
 */
function Permission({ name, granted, detail }: { name: string; granted: boolean; detail: string }) {
  return (
    <p className={styles.permission} data-granted={granted}>
      <span className={styles.mark}>{granted ? '●' : '○'}</span>
      <span className="caption">{name}</span>
      <span className="value">{detail}</span>
    </p>
  )
}
