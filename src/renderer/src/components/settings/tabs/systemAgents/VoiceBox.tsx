/*
 * Shows which voice is stored and lets the user hear or change it. While the picker is closed,
 * this box has its own test button and error line for the sample; once it is open,
 * `VoicePickerPanel` brings both, so they are hidden here.
 */
import { useState } from 'react'
import { ErrorLine, isOpenAfterPress, RegButton } from '../../../../../shared/index.ts'
import { providerName } from '../../../voice/providerName.ts'
import styles from '../parts.module.css'
import { Section } from '../parts.tsx'
import { useVoiceSettings } from '../sound/useVoiceSettings.ts'
import { VoicePickerPanel } from '../sound/VoicePickerPanel.tsx'

/** Chooses the chief's voice. */
export function VoiceBox() {
  // Handed to the picker as a whole, so a voice chosen there changes the name shown here. Each
  // call of the hook has its own state; the box shares none with the sound settings.
  const settings = useVoiceSettings()
  const [isOpen, setIsOpen] = useState(false)
  // The defaults cover both an unread config and a missing field, so the code below needs no check
  // for undefined.
  const { voiceCharacterId: chosen = '', voiceProviderId: provider = '' } = settings.config ?? {}
  // Falls back to the id while the voices are loading, after a failure, or when the stored voice
  // isn't in the list.
  const name = settings.voices.value?.voices.find(({ voice_id }) => voice_id === chosen)?.name ?? chosen
  // The same sample goes to the picker through `settings`, so a test begun here still shows there
  // as playing after the picker is opened.
  const { sample } = settings

  return (
    <Section caption="VOICE">
      <p className="second">
        {chosen ? <strong>{name}</strong> : 'No voice selected'}
        {chosen && provider && ` — ${providerName(provider)}`}
      </p>
      <div className={styles.line}>
        <RegButton
          regId="settings.handle-card-voice-change-picker"
          surface="settings"
          className="button small"
          aria-expanded={isOpen}
          onClick={event => setIsOpen(isOpenAfterPress(isOpen, event))}
        >
          {isOpen ? 'CLOSE PICKER' : 'CHANGE VOICE'}
        </RegButton>
        {!isOpen && (
          <RegButton
            regId="settings.handle-card-voice-test"
            surface="settings"
            className="button small"
            disabled={sample.isTesting || !chosen}
            onClick={() => sample.play(chosen)}
          >
            {sample.isTesting ? '▶ TESTING…' : sample.isPlaying ? '▶ PLAYING…' : '▶ TEST VOICE'}
          </RegButton>
        )}
      </div>
      {!isOpen && <ErrorLine>{sample.error}</ErrorLine>}
      <ErrorLine>{settings.error}</ErrorLine>
      {isOpen && !provider && (
        <p className="empty">Connect a voice provider in Settings → Connections first.</p>
      )}
      {isOpen && provider && <VoicePickerPanel {...settings} />}
    </Section>
  )
}
