import { RegButton, useAction, useRequest } from '../../../shared/index.ts'
import { ErrorLine } from '../controls/ErrorLine.tsx'
import styles from './Voice.module.css'

/** Asks whether voice, which an earlier version had on, may be on again. */
export function EarlierVoice() {
  const mode = useRequest(() => window.tavik.voice.earlierMode())
  const answer = useAction(async (isWanted: boolean) => {
    await window.tavik.voice.setConfig({ voiceMode: isWanted && mode.value ? mode.value : 'off' })
    await mode.again()
  })
  if (!mode.value) return null
  return (
    <section className={styles.question} aria-label="Voice">
      <p className="second">
        Voice was on in an earlier version. With it, what you say to Kaelo is recorded and sent to OpenAI,
        which turns it into text.
      </p>
      <div className={styles.answers}>
        <RegButton
          regId="chief.voice-on"
          surface="chief"
          className="button small"
          disabled={answer.underWay}
          onClick={() => answer.run(true)}
        >
          Switch voice on
        </RegButton>
        <RegButton
          regId="chief.voice-off"
          surface="chief"
          className="button small"
          disabled={answer.underWay}
          onClick={() => answer.run(false)}
        >
          Leave it off
        </RegButton>
      </div>
      <ErrorLine>{answer.error}</ErrorLine>
    </section>
  )
}
