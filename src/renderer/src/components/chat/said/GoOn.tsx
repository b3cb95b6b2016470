import type { Entry } from '../../../../shared/conversation/entry.ts'
import { RegButton } from '../../../../shared/index.ts'
import { sendText } from '../talk/turn.ts'
import styles from './Said.module.css'

/**
 * A button to go on, below an answer that ends in the middle or an approved action of which the chief hasn't told the
 * result.
 */
export function GoOn({ last, conversation }: { last: Entry; conversation: string }) {
  const { canGoOn } = last.by === null ? last : (last.cutOff ?? {})
  if (!canGoOn) return null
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
