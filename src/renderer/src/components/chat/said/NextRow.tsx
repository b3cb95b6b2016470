/*
 * Draws a waiting message in the same classes as a row already said, with "next" where the time
 * would stand. Its button passes takeBackNext the conversation alone, so the text shown here plays
 * no part in which message is taken back.
 */
import { RegButton } from '../../../../shared/index.ts'
import { takeBackNext } from '../talk/turn.ts'
import styles from './Said.module.css'

/** The message that goes out when the reply above it has ended. */
export function NextRow({ text, conversation }: { text: string; conversation: string }) {
  return (
    <li className={styles.row}>
      <div className={styles.gutter}>
        <span className="caption">You</span>
        <span className="value">next</span>
      </div>
      <div className={styles.said}>
        <p className={styles.own} dir="auto">
          {text}
        </p>
        <p className={`second ${styles.waits}`}>
          Kaelo gets this after the reply.
          <RegButton
            regId={`chief.take-back.${conversation}`}
            surface="chief"
            className="button small bare"
            onClick={() => takeBackNext(conversation)}
          >
            Take back
          </RegButton>
        </p>
      </div>
    </li>
  )
}
