/*
 * Lets the user choose the voice mode and shows the further settings that go with it. Everything
 * stored comes from one `useVoiceSettings` object, and its `change` saves a new mode. The texts
 * name the orb or the microphone, depending on whether the desktop reports an orb. The provider
 * and the voices appear only while the voice is enabled, and the list of voices only with a
 * provider.
 */
import type { VoiceMode } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, useRequest, WAKE_PHRASE } from '../../../../../shared/index.ts'
import { providerName } from '../../../voice/providerName.ts'
import { Section } from '../parts.tsx'
import { SwitchRow } from '../SwitchRow.tsx'
import { MeetingReplies } from './MeetingReplies.tsx'
import styles from './Sound.module.css'
import { useVoiceSettings } from './useVoiceSettings.ts'
import { VoicePickerPanel } from './VoicePickerPanel.tsx'

/** What the user clicks to begin a conversation. It depends on the desktop. */
type Place = 'orb' | 'microphone'

/**
 * The `id` is the value that is stored, and it also ends the button's id, as in
 * `settings.voice-mode.ptt`. The `text` is shown for the chosen mode only.
 */
interface Mode {
  readonly id: VoiceMode
  readonly label: string
  readonly text: string
}

/**
 * A function and not a constant, since the conversational text names the place to click. The order
 * here is that of the buttons.
 */
const modes = (place: Place): readonly Mode[] => [
  { id: 'off', label: 'Off', text: 'No microphone access. Chief responds in text only.' },
  {
    id: 'ptt',
    label: 'Push-to-Talk',
    text: 'Hold PTT to speak. No wake phrase, no background listening.',
  },
  {
    id: 'conversational',
    label: 'Conversational',
    text: `Click the ${place} to open a hands-free conversation. Replies stream — Chief starts speaking as the reply is generated. Optional wake phrase: arm it from the chat bar — per session only, detected on-device, off again at every launch. (Current phrase “${WAKE_PHRASE}”.)`,
  },
]

/** Settings for whether and when Kaelo speaks, and with which voice. */
export function VoiceLayer() {
  // Kept as a whole to be handed on to `VoicePickerPanel`. The panel thus works on the same config
  // and the same requests, and a voice chosen there is known here, too.
  const settings = useVoiceSettings()
  // Both `store` and `change` save a patch and replace the config with the answer. `change` wraps
  // `store` in an action that tells whether it is under way, which disables the mode buttons
  // during a save. A click on the mode that is already chosen saves nothing.
  const { config, store, change, error } = settings
  const provider = config?.voiceProviderId
  // Undefined until the config was read, which hides the parts below just as a disabled voice
  // does. Till then the mode buttons are disabled, and none is pressed.
  const isOn = config?.voiceEnabled
  const orb = useRequest(() => window.tavik.overlay.getWindowState())
  // Only null stands for a desktop without an orb. An undefined value, with no answer yet, counts
  // as 'orb'.
  const place = orb.value === null ? 'microphone' : 'orb'
  // Built at each render, so the text follows `place` as soon as the answer about the orb arrives.
  const choices = modes(place)
  return (
    <Section caption="Voice Layer">
      <h4 className="title">Voice Mode</h4>
      <div className={styles.choices}>
        {choices.map(({ id, label }) => (
          <RegButton
            key={id}
            regId={`settings.voice-mode.${id}`}
            surface="settings"
            className={`button ${styles.mode}`}
            aria-pressed={config?.voiceMode === id}
            disabled={!config || change.underWay}
            onClick={() => (config?.voiceMode === id ? undefined : change.run({ voiceMode: id }))}
          >
            {label}
          </RegButton>
        ))}
      </div>
      <p className="second">{choices.find(({ id }) => id === config?.voiceMode)?.text}</p>
      {isOn && <p className="second">Recordings go to OpenAI, which turns them into text.</p>}
      <ErrorLine>{error}</ErrorLine>
      <div className={styles.cockpit}>
        <RegButton
          regId="settings.open-cockpit"
          surface="settings"
          className="button"
          onClick={() => window.tavik.overlay.openCockpit()}
        >
          Open the voice cockpit
        </RegButton>
        <span className="second">
          A window for talking: the transcript, the levels and Kaelo’s orb.
          {isOn && ` A double click on the ${place} opens it, too.`}
        </span>
      </div>
      <MeetingReplies />
      {config && isOn && (
        <>
          <SwitchRow
            regId="settings.ctrl-6"
            title="Speak all replies"
            isOn={config.speakAllReplies}
            store={speakAllReplies => store({ speakAllReplies })}
          >
            Read keyboard replies aloud. PTT replies always speak.
          </SwitchRow>
          {config.voiceMode === 'conversational' && (
            <SwitchRow
              regId="settings.barge-in"
              title="Voice interruption"
              tag="experimental"
              isOn={config.bargeInEnabled}
              store={bargeInEnabled => store({ bargeInEnabled })}
            >
              Speak over Chief to cut its reply short. One word is enough — coughs and clicks are ignored.
              Works best with headphones.
            </SwitchRow>
          )}
          <p className="second">
            Provider: {provider ? providerName(provider) : '— '}
            {!provider && (
              <span className={styles.warning}>No provider — go to Connections to connect one</span>
            )}
          </p>
          <h4 className="caption">Voice Character</h4>
          {provider ? (
            <VoicePickerPanel {...settings} />
          ) : (
            <p className="empty">Connect a voice provider in the Connections tab to select a voice.</p>
          )}
        </>
      )}
    </Section>
  )
}
