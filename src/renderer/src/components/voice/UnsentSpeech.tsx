/*
 * Shows a panel while the shared `unsent` value holds recordings, with one button that sends them
 * again and one that drops them. Sending runs as an action, which disables its button meanwhile
 * and supplies the error shown below.
 */
import { ErrorLine, RegButton, useAction } from '../../../shared/index.ts'
import { forgetUnsent, sendUnsent, unsent } from './recordings.ts'
import styles from './Voice.module.css'

/** Offers to send speech again that couldn't be turned into text, so that it isn't lost. */
export function UnsentSpeech() {
  const recordings = unsent.useValue()
  const send = useAction(sendUnsent)
  // Has to stay below the hooks, since React needs the same ones on every render.
  if (recordings.length === 0) return null
  return (
    <section className={styles.unsent} aria-label="Not sent">
      <p className="second">What you said is kept until you send it, cancel it or close this window.</p>
      <RegButton
        regId="chief.send-speech"
        surface="chief"
        className="button small"
        disabled={send.underWay}
        onClick={send.run}
      >
        {send.underWay ? 'Sending …' : 'Send it again'}
      </RegButton>
      <RegButton regId="chief.forget-speech" surface="chief" className="button small" onClick={forgetUnsent}>
        Cancel it
      </RegButton>
      <ErrorLine>{send.error}</ErrorLine>
    </section>
  )
}
