/*
 * Shows which voice provider is in use and lets the user connect another. ElevenLabs takes a key
 * typed here, while the other choices reuse a provider found in the records. Both ways go through
 * connect, which closes the form and loads the configuration again after a success. A counter of
 * cancelled forms keeps a late answer from touching a form that was opened afterwards.
 */
import { useRef, useState } from 'react'
import { ErrorLine, isFailure, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { WorkButton } from '../../../controls/WorkButton.tsx'
import { useRecords } from '../../../records/useRecords.ts'
import { providerName } from '../../../voice/providerName.ts'
import { useKept } from '../../kept.tsx'
import styles from './Connections.module.css'
import { TextField } from './CredentialInputs.tsx'

/**
 * The buttons appear in this order. The values also serve as search words for the vendors of known
 * providers, so they have to be in lower case.
 */
const CHOICES = ['openai', 'openrouter', 'elevenlabs'] as const
/**
 * The one choice that shows a key field instead of a list of known providers.
 */
const OWN_KEY = 'elevenlabs'
/**
 * Connecting with a typed key and calling that off have to use the same id, or cancelling would
 * miss the request.
 */
const KEY_ID = 'voice-elevenlabs'

/** Chooses the service that speaks the chief's replies and understands speech. */
export function VoiceProvider() {
  const config = useRequest(() => window.tavik.voice.getConfig())
  const { providers } = useRecords()
  const [isOpen, setIsOpen] = useKept('voice.isOpen', false)
  const [picked, setPicked] = useKept<string>('voice.picked', OWN_KEY)
  // Held in plain component state, unlike isOpen and picked, so a typed key goes when the
  // component does.
  const [key, setKey] = useState('')
  /** How often the form was closed. What was tried before that says nothing in the next one. */
  const closed = useRef(0)
  const connect = useAction(async (keyId: string, newKey: string) => {
    // Say the count is 0 when the request starts and the user cancels, which makes it 1. The
    // answer then finds 0 against 1 and is dropped: it neither shows an error nor closes a form
    // opened since.
    const before = closed.current
    const answer = await window.tavik.voice.connectProvider(picked, keyId, newKey)
    if (before !== closed.current) return null
    if (isFailure(answer)) return answer
    // The key is cleared only after a success, so a refused one stays in the field to be
    // corrected. Closing the form here doesn't raise the count, as nothing is left to be dropped.
    setKey('')
    setIsOpen(false)
    // Awaited, so that the action lasts until the head of the section can show the new provider.
    await config.again()
    return answer
  })
  const id = config.value?.voiceProviderId
  // Matters only while no voice provider is connected: speech can then still be written down, and
  // the notice says so instead of calling the voice features disabled.
  const transcriber = providers.value?.find(({ vendor, enabled }) => enabled && vendor === 'openai')
  // A vendor matches if it contains the choice, whatever its case: "OpenAI" is found for "openai".
  // While the records are loading the list is empty.
  const known = (providers.value ?? []).filter(({ vendor }) => vendor.toLowerCase().includes(picked))

  return (
    <section className={styles.voice} aria-label="Voice provider">
      <div className={styles.head}>
        <div>
          <h3 className="title">Voice provider</h3>
          <p className="second">Used for Chief TTS and speech-to-text</p>
        </div>
        <RegButton
          regId="settings.toggle-show-voice-connect"
          surface="settings"
          className="button small"
          aria-expanded={isOpen}
          onClick={() => {
            // Only closing counts and calls off a request; opening has nothing to stop. The count
            // goes up first, so an answer that still arrives is already out of date.
            if (isOpen) {
              closed.current++
              void window.tavik.providers.callOff(KEY_ID)
            }
            // Runs for opening and closing alike, so a cancelled key isn't there the next time.
            setKey('')
            setIsOpen(!isOpen)
          }}
        >
          {isOpen ? 'Cancel' : id ? 'Change' : '+ Connect'}
        </RegButton>
      </div>
      {!isOpen && id && (
        <p className={styles.provider}>
          {id === OWN_KEY ? '🎙' : '🤖'} {providerName(id)} <span className="value">✓ connected</span>
        </p>
      )}
      {!isOpen && !id && (
        <p className="empty">
          {transcriber
            ? `No voice provider connected: ${transcriber.name} writes down what you say, but Kaelo’s replies aren’t read aloud.`
            : 'No voice provider connected — voice features are disabled.'}
        </p>
      )}
      {isOpen && (
        <div className={styles.box}>
          <p className="second">Select provider</p>
          <div className={styles.line}>
            {CHOICES.map(choice => (
              <RegButton
                key={choice}
                regId={`settings.vpick.${choice}`}
                surface="settings"
                className={`button small ${styles.choice}`}
                aria-pressed={choice === picked}
                onClick={() => setPicked(choice)}
              >
                {providerName(choice)}
              </RegButton>
            ))}
          </div>
          {picked === OWN_KEY ? (
            <form className={styles.line} onSubmit={event => event.preventDefault()}>
              <TextField
                regId="settings.eleven-labs-api-key"
                label="ElevenLabs API key"
                placeholder="ElevenLabs API key"
                type="password"
                aria-invalid={connect.error !== null}
                value={key}
                onChange={event => setKey(event.target.value)}
              />
              <WorkButton
                regId="settings.el-connecting"
                surface="settings"
                type="submit"
                className="button"
                disabled={!key.trim()}
                underWay={connect.underWay}
                onClick={() => connect.run(KEY_ID, key)}
              >
                {connect.underWay ? 'Validating…' : 'Connect ElevenLabs'}
              </WorkButton>
            </form>
          ) : (
            known.map(provider => (
              <RegButton
                key={provider.id}
                regId={`settings.use-for-voice.${provider.id}`}
                surface="settings"
                className="button"
                onClick={() => connect.run(provider.id, '')}
              >
                {provider.name} — use for voice
              </RegButton>
            ))
          )}
          {picked === OWN_KEY && (
            <p className="second">Key is validated against /v1/user then stored encrypted on your device.</p>
          )}
          {picked !== OWN_KEY && known.length === 0 && (
            <p className="empty">
              No {providerName(picked)} provider configured yet. Add one in the Providers tab first.
            </p>
          )}
          <ErrorLine>{connect.error}</ErrorLine>
        </div>
      )}
    </section>
  )
}
