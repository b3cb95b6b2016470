/*
 * Shows the switch for computer use and, while it is on, the system permissions that are still
 * missing. Storing a new switch state puts the answer of setEnabled in place of the value read
 * before. MissingPermissions is mounted only when the switch is known to be on, so it doesn't
 * query the permissions before that. It then offers a button to the system settings for each
 * missing permission, and a re-check that runs the same query again.
 */
import { ErrorLine, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { thisDeviceLabel, whyNoComputerUse } from '../../../../lib/platform.ts'
import { useGoverned } from '../../../../lib/useGoverned.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import styles from '../parts.module.css'
import { Row, Section } from '../parts.tsx'
import { SwitchRow, switchTitle } from '../SwitchRow.tsx'

/** The switch that lets agents use the computer, and the permissions that the system still has to give. */
export function ComputerUseMasterSection() {
  const { computerUse } = window.tavik.governance
  const enabled = useGoverned(() => computerUse.getEnabled())
  const { value: isOn } = enabled
  // isOn is undefined until it was read, and the caption then shows this title without brackets.
  const state = switchTitle(isOn)
  return (
    <Section caption={`COMPUTER USE ${isOn === undefined ? state : `[${state}]`}`}>
      <SwitchRow
        regId="settings.handle-toggle"
        title={state}
        isOn={isOn}
        error={enabled.error}
        store={async wanted => enabled.replace(await computerUse.setEnabled(wanted))}
      >
        {whyNoComputerUse() ??
          `Chief can control applications on ${thisDeviceLabel()} to carry out your instructions. While a task runs, screenshots of the relevant display are sent to your configured AI provider for analysis. Everything is audit-logged locally. Kill switch stops all activity instantly.`}
      </SwitchRow>
      {isOn && <MissingPermissions />}
    </Section>
  )
}

function MissingPermissions() {
  const permissions = useRequest(() => window.tavik.control.diagPermissions())
  // One action serves both buttons, which pass accessibility or screen, so a failure of either
  // appears in the same error line below.
  const open = useAction(window.tavik.governance.computerUse.openPermissionSettings)
  // Until the first answer both permissions count as given, so no warning flashes up while the
  // query runs. Defaults replace undefined only: a null screenRecording would be listed as
  // missing, with the state unknown.
  const {
    accessibility = true,
    screenRecording = 'granted',
    listedName = 'DuvevOV',
  } = permissions.value ?? {}
  // Has to come after the hooks above, because React needs the same hooks on every render. Once a
  // re-check finds both permissions given, the whole block goes away.
  if (accessibility && screenRecording === 'granted') return null
  return (
    <>
      <h4 className={`caption ${styles.warning}`}>OS PERMISSIONS REQUIRED</h4>
      <ul className="plain">
        {!accessibility && (
          <Missing
            name="Accessibility"
            state="not granted"
            regId="settings.open-settings"
            onOpen={() => open.run('accessibility')}
          />
        )}
        {screenRecording !== 'granted' && (
          <Missing
            name="Screen Recording"
            state={screenRecording || 'unknown'}
            regId="settings.open-settings-2"
            onOpen={() => open.run('screen')}
          />
        )}
        <Row
          title={<span className="second">Allow {listedName} there, then fully relaunch DuvevOV.</span>}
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

interface MissingProps {
  name: string
  state: string
  /**
   * Differs between the two rows, as both can be on screen at once.
   */
  regId: string
  onOpen(): unknown
}

const Missing = ({ name, state, regId, onOpen }: MissingProps) => (
  <Row
    title={name}
    facts={<span className={styles.bad}>{state}</span>}
    actions={
      <RegButton
        regId={regId}
        surface="settings"
        className="button small"
        aria-label={`Open the settings for ${name}`}
        onClick={onOpen}
      >
        OPEN SETTINGS
      </RegButton>
    }
  />
)
