import { useRequest } from '../../../../../shared/index.ts'
import styles from './Connections.module.css'

const NAMES: Readonly<Record<string, string>> = { elevenlabs: 'ElevenLabs', openrouter: 'OpenRouter' }

/** Which service speaks the chief's replies and understands speech. */
export function VoiceProvider() {
  const { value } = useRequest(() => window.tavik.voice.getConfig())
  const id = value?.voiceProviderId
  return (
    <section className={styles.voice} aria-label="Voice provider">
      <h3 className="title">Voice provider</h3>
      <p className="second">Used for Chief TTS and speech-to-text</p>
      {id ? (
        <p className={styles.provider}>
          {id === 'elevenlabs' ? '🎙' : '🤖'} {NAMES[id] ?? 'OpenAI'}{' '}
          <span className="value">✓ connected</span>
        </p>
      ) : (
        <p className="empty">No voice provider connected — voice features are disabled.</p>
      )}
    </section>
  )
}
