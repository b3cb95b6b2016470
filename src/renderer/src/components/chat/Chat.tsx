import { Icon } from '../../../shared/icons.tsx'
import styles from './Chat.module.css'

/** The conversation with the chief; lying, it is one line along the foot of the window. */
export function Chat({ lying }: { lying: boolean }) {
  return (
    <div className={styles.chat} data-lying={lying || undefined}>
      <div className={`head-row ${styles.head}`}>
        <h2 className="title">Kaelo</h2>
      </div>
      <p className={`empty ${styles.turns}`}>Conversations are not available yet.</p>
      <div className={styles.message}>
        <Icon name="microphone" />
        <input
          className={`field ${styles.input}`}
          placeholder="Message Kaelo"
          aria-label="Message Kaelo"
          disabled
        />
        <Icon name="send" />
      </div>
    </div>
  )
}
