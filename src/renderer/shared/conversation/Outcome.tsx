import { StateGlyph } from '../icons.tsx'
import styles from './Conversation.module.css'
import type { Event } from './entry.ts'

/** What became of something that the user decided, in a sentence after its sign. */
export function Outcome({ state, action, text }: Pick<Event, 'state' | 'action' | 'text'>) {
  return (
    <>
      <StateGlyph state={state} />
      <p className={styles.outcome} data-state={state}>
        {action && <strong className={styles.deed}>{action}: </strong>}
        {text}
      </p>
    </>
  )
}
