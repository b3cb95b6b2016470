/*
 * Shows two cards, one for the biometric sign-in and one for updates, which share no state. Each
 * reads its settings through useRequest and changes the shown value only after the new one is
 * stored, so a switch doesn't run ahead of what is kept. The biometric card becomes a plain notice
 * if the mechanism or the user is missing.
 */
import { useEffect, useState } from 'react'
import { howToBuild } from '../../../../../../contract/companions.ts'
import { RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { biometricMechanismLabel } from '../../../../lib/platform.ts'
import { SwitchRow } from '../SwitchRow.tsx'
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
  // The user is asked for only if the mechanism is available. Without a user the result has just a
  // reason, and the card tests for user to tell the two shapes apart.
  const user = available ? await getUser() : null
  return user ? { label, user, isOn: await getBiometricUnlockEnabled(user.id) } : { reason }
}

function BiometricUnlock() {
  const { value, replace } = useRequest(readBiometrics)
  // The platform's own wording fills in until the request has answered, and also when the answer
  // has no label.
  const label = value?.label ?? biometricMechanismLabel()
  const title = `${label} Authentication`
  return (
    <section className={styles.card} aria-label={title}>
      {value?.user ? (
        <SwitchRow
          regId="settings.toggle"
          title={title}
          isOn={value.isOn}
          store={async enabled => {
            const userId = value.user.id
            const answer = await window.tavik.auth.setBiometricUnlockEnabled({ userId, enabled })
            // A refusal leaves isOn as it was. The answer is returned in both cases, so that the
            // switch row can say why nothing changed.
            if (answer.ok) replace({ ...value, isOn: enabled })
            return answer
          }}
        >
          <span className="caption">USE {label} TO UNLOCK DUVEVOV ON LAUNCH</span>
        </SwitchRow>
      ) : (
        <div className={styles.unavailable}>
          <h4 className="title">{title}</h4>
          <span className="caption">UNAVAILABLE</span>
          {value?.reason === 'helper-missing' ? (
            <p className="second">tvk-hello.exe is missing. {howToBuild('tvk-hello.exe')}</p>
          ) : (
            <p className="caption">{label} NOT AVAILABLE ON THIS DEVICE</p>
          )}
        </div>
      )}
    </section>
  )
}

function AutoUpdateRow() {
  const { update } = window.tavik
  const automatic = useRequest(() => update.getAutoUpdate())
  const missing = useRequest(() => update.whyNone())
  const [note, setNote] = useState<string | null>(null)
  useEffect(() => {
    if (!note) return
    const timer = setTimeout(setNote, NOTE_MS, null)
    // Stops the timer of the earlier note. Otherwise a note set 5 seconds after another would
    // vanish after 1 second instead of 6.
    return () => clearTimeout(timer)
  }, [note])
  const check = useAction(() => update.check())
  async function checkNow() {
    // Clears the old note before the check. If the new one has the same wording, the state has
    // still changed in between, so the effect runs again and gives it its full time.
    setNote(null)
    // The answer carries either ok or an error, so a failed check is told in the same note as a
    // finished one.
    const answer = await check.run()
    setNote(answer.ok ? 'Check complete — you will be notified if an update is available.' : answer.error)
    return answer
  }
  return (
    <section className={styles.card} aria-label="Auto-Update">
      <SwitchRow
        regId="settings.toggle-auto-update"
        title="Auto-Update"
        isOn={automatic.value}
        error={automatic.error}
        store={async isOn => {
          await update.setAutoUpdate(isOn)
          // Reached only if storing didn't throw. The caption below the switch follows this value,
          // too.
          automatic.replace(isOn)
        }}
      >
        {missing.value ?? (
          <span className="caption">
            {automatic.value
              ? 'UPDATES DOWNLOAD AND INSTALL ON THEIR OWN — NO PROMPTS'
              : 'YOU ARE NOTIFIED WHEN AN UPDATE EXISTS; NOTHING DOWNLOADS UNTIL YOU CONFIRM'}
          </span>
        )}
      </SwitchRow>
      <RegButton regId="settings.update-check" surface="settings" className="button" onClick={checkNow}>
        CHECK FOR UPDATES NOW
      </RegButton>
      <p className="second" role="status">
        {check.underWay ? 'Checking…' : note}
      </p>
    </section>
  )
}
