import { Icon, RegButton } from '../../../shared/index.ts'
import { closeMicrophone } from './follow.ts'
import { openMicrophone } from './microphone.ts'
import styles from './Voice.module.css'

/** Says in every view that the microphone is open, and closes it when it is pressed. */
export function OpenMicrophone() {
  const use = openMicrophone.useValue()
  if (!use) return null
  const { word } = use
  return (
    <RegButton
      regId="chief.mic-off"
      surface="app"
      label={`${word}. Close the microphone`}
      title="Close the microphone. Nothing is sent."
      className={`button small ${styles.open}`}
      onClick={closeMicrophone}
    >
      <Icon name="microphone" size={12} />
      {word}
    </RegButton>
  )
}
