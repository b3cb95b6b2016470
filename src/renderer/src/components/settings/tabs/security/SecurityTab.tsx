import { useEffect, useState } from 'react'
import { howToBuild } from '../../../../../../contract/companions.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { RegButton, RegToggle, useAction, useRequest } from '../../../../../shared/index.ts'
import { biometricMechanismLabel } from '../../../../lib/platform.ts'
import styles from './Security.module.css'

const NOTE_MS = 6000

/** Settings for the sign-in and for updates. */
export function SecurityTab() {
  return (
    <>
      <h3 className="caption">SECURITY</h3>
      <BiometricUnlock />
      <AutoUpdateRow />
    </>
  )
}

async function readBiometrics() {
  const { getBiometricUnlockEnabled, getUser, isBiometricUnlockAvailable } = window.tavik.auth
  const { available, label, reason } = await isBiometricUnlockAvailable()
  const user = available ? await getUser() : null
  return {
    available,
    label,
    reason,
    user,
    enabled: user !== null && (await getBiometricUnlockEnabled(user.id)),
  }
}

function BiometricUnlock() {
  const biometrics = useRequest(readBiometrics)
  const { value } = biometrics
  const label = value?.available ? value.label : biometricMechanismLabel()
  const toggle = useAction(async () => {
    if (!value?.user) return
    const enabled = !value.enabled
    const answer = await window.tavik.auth.setBiometricUnlockEnabled({ userId: value.user.id, enabled })
    if (answer.ok) biometrics.replace({ ...value, enabled })
    return answer
  })
  return (
    <section className={styles.card} aria-label={`${label} Authentication`}>
      <div>
        <h4 className="title">{label} Authentication</h4>
        {value?.reason === 'helper-missing' ? (
          <p className="second">tvk-hello.exe is missing. {howToBuild('tvk-hello.exe')}</p>
        ) : (
          <p className="caption">
            {value?.available
              ? `USE ${label.toUpperCase()} TO UNLOCK DUVEVOV ON LAUNCH`
              : `${label.toUpperCase()} NOT AVAILABLE ON THIS DEVICE`}
          </p>
        )}
        <ErrorLine>{toggle.error}</ErrorLine>
      </div>
      {value?.available ? (
        <RegToggle
          regId="settings.toggle"
          surface="settings"
          label={`Unlock with ${label}`}
          className="toggle"
          checked={value.enabled}
          disabled={toggle.underWay}
          onChange={() => toggle.run()}
        />
      ) : (
        <span className="caption">UNAVAILABLE</span>
      )}
    </section>
  )
}

function AutoUpdateRow() {
  const automatic = useRequest(() => window.tavik.update.getAutoUpdate())
  const isOn = automatic.value ?? false
  const toggle = useAction(async () => {
    await window.tavik.update.setAutoUpdate(!isOn)
    automatic.replace(!isOn)
  })
  const [note, setNote] = useState<string | null>(null)
  useEffect(() => {
    if (!note) return
    const timer = setTimeout(setNote, NOTE_MS, null)
    return () => clearTimeout(timer)
  }, [note])
  const check = useAction(() => window.tavik.update.check())
  async function checkNow() {
    setNote(null)
    const answer = await check.run()
    setNote(answer.ok ? 'Check complete — you will be notified if an update is available.' : answer.error)
    return answer
  }
  return (
    <section className={styles.card} aria-label="Auto-Update">
      <div>
        <h4 className="title">Auto-Update</h4>
        <p className="caption">
          {isOn
            ? 'UPDATES DOWNLOAD AND INSTALL ON THEIR OWN — NO PROMPTS'
            : 'YOU ARE NOTIFIED WHEN AN UPDATE EXISTS; NOTHING DOWNLOADS UNTIL YOU CONFIRM'}
        </p>
        <ErrorLine>{toggle.error}</ErrorLine>
        <RegButton regId="settings.update-check" surface="settings" className="button" onClick={checkNow}>
          CHECK FOR UPDATES NOW
        </RegButton>
        <p className="second" role="status">
          {check.underWay ? 'Checking…' : note}
        </p>
      </div>
      <RegToggle
        regId="settings.toggle-auto-update"
        surface="settings"
        label="Install updates automatically"
        className="toggle"
        checked={isOn}
        disabled={toggle.underWay || automatic.underWay}
        onChange={() => toggle.run()}
      />
    </section>
  )
}
