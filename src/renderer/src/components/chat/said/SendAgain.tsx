import type { Entry } from '../../../../shared/conversation/entry.ts'
import { RegButton } from '../../../../shared/index.ts'
import { sendAgain } from '../talk/turn.ts'
import styles from './Said.module.css'

/**
 * A button to ask again, below a last entry that leaves the user without an answer. What was done before the answer failed
 * would be done again.
 */
export function SendAgain({ last, conversation }: { last: Entry; conversation: string }) {
  const isLost = last.by === 'user'
  const hasFailed = last.by === 'chief' && last.failure && !last.actions?.some(({ deed }) => deed)
  if (!isLost && !hasFailed) return null
  return (
    <p className={`second ${styles.line} ${styles.waits}`}>
      {isLost && 'Kaelo was interrupted before it could answer.'}
      <RegButton
        regId={`chief.send-again.${conversation}`}
        surface="chief"
        className="button small"
        onClick={() => sendAgain(conversation)}
      >
        Send again
      </RegButton>
    </p>
  )
}
