import { RegButton } from '../../../../shared/index.ts'
import type { Entry } from '../talk/entry.ts'
import { sendText } from '../talk/turn.ts'
import styles from './Said.module.css'

/** Stands below the last answer when that ends in the middle. */
export function GoOn({ last, conversation }: { last: Entry; conversation: string }) {
  if (last.by !== 'chief' || !last.cutOff?.canGoOn) return null
  return (
    <p className={`second ${styles.line}`}>
      <RegButton
        regId={`chief.go-on.${conversation}`}
        surface="chief"
        className="button small"
        onClick={() => sendText(conversation, 'Go on')}
      >
        Go on
      </RegButton>
    </p>
  )
}
