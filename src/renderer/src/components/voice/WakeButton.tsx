import { Icon, RegButton, WAKE_PHRASE } from '../../../shared/index.ts'
import { voiceMode } from './microphone.ts'
import styles from './Voice.module.css'
import { flipWake, wakeArmed } from './wakeWord.ts'

/** Lets the wake phrase open a conversation, until the button is pressed again or the application ends. */
export function WakeButton() {
  const isArmed = wakeArmed.useValue()
  if (voiceMode.useValue() !== 'conversational') return null
  const label = isArmed ? `Stop listening for “${WAKE_PHRASE}”` : `Listen for “${WAKE_PHRASE}”`
  return (
    <RegButton
      regId="chief.arm-wake"
      surface="chief"
      label={label}
      title={label}
      className={`icon-button ${styles.wake}`}
      aria-pressed={isArmed}
      onClick={flipWake}
    >
      <Icon name="ear" />
    </RegButton>
  )
}
