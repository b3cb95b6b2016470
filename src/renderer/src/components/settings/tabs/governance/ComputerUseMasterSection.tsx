import { RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { currentPlatform, thisDeviceLabel } from '../../../../lib/platform.ts'
import { useGoverned } from '../../../../lib/useGoverned.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from '../parts.module.css'
import { Row, Section } from '../parts.tsx'

/** Whether agents may use the computer at all, and what its system still has to allow. */
export function ComputerUseMasterSection() {
  const { computerUse } = window.tavik.governance
  const enabled = useGoverned(() => computerUse.getEnabled())
  const { value: isOn } = enabled
  const flip = useAction(async () => enabled.replace(await computerUse.setEnabled(!isOn)))
  const state = isOn === undefined ? '…' : isOn ? '[ENABLED]' : '[DISABLED]'
  return (
    <Section caption={`COMPUTER USE ${state}`}>
      <div className={styles.line}>
        <WorkButton
          regId="settings.handle-toggle"
          surface="settings"
          className={`button ${isOn ? styles.good : ''}`}
          disabled={isOn === undefined}
          underWay={flip.underWay}
          onClick={flip.run}
        >
          {isOn ? 'ENABLED' : 'DISABLED'}
        </WorkButton>
        <p className="second">
          {currentPlatform() === 'linux' ? (
            <>
              Agents can run terminal commands, and see and use other applications one action at a time. On
              Linux, Kaelo can't carry out whole tasks there: that needs macOS or Windows.
            </>
          ) : (
            <>
              Chief can control applications on {thisDeviceLabel()} to carry out your instructions. While a
              task runs, screenshots of the relevant display are sent to your configured AI provider for
              analysis.
            </>
          )}{' '}
          Everything is audit-logged locally. Kill switch stops all activity instantly.
        </p>
      </div>
      <ErrorLine>{flip.error ?? enabled.error}</ErrorLine>
      {isOn && <MissingPermissions />}
    </Section>
  )
}

function MissingPermissions() {
  const permissions = useRequest(() => window.tavik.control.diagPermissions())
  const open = useAction(window.tavik.governance.computerUse.openPermissionSettings)
  const { accessibility = true, screenRecording = 'granted' } = permissions.value ?? {}
  if (accessibility && screenRecording === 'granted') return null
  return (
    <>
      <h4 className={`caption ${styles.warning}`}>OS PERMISSIONS REQUIRED</h4>
      <ul className={styles.rows}>
        {!accessibility && (
          <Row
            title="Accessibility"
            facts={<span className={styles.bad}>not granted</span>}
            actions={
              <RegButton
                regId="settings.open-settings"
                surface="settings"
                className="button small"
                aria-label="Open the settings for Accessibility"
                onClick={() => open.run('accessibility')}
              >
                OPEN SETTINGS
              </RegButton>
            }
          />
        )}
        {screenRecording !== 'granted' && (
          <Row
            title="Screen Recording"
            facts={<span className={styles.bad}>{screenRecording || 'unknown'}</span>}
            actions={
              <RegButton
                regId="settings.open-settings-2"
                surface="settings"
                className="button small"
                aria-label="Open the settings for Screen Recording"
                onClick={() => open.run('screen')}
              >
                OPEN SETTINGS
              </RegButton>
            }
          />
        )}
        <Row
          title={<span className="second">Grant, then fully relaunch DuvevOV.</span>}
          actions={
            <WorkButton
              regId="settings.re-check"
              surface="settings"
              className="button small"
              underWay={permissions.underWay}
              onClick={permissions.again}
            >
              RE-CHECK
            </WorkButton>
          }
        />
      </ul>
      <ErrorLine>{open.error ?? permissions.error}</ErrorLine>
    </>
  )
}
