import { inFull, timeOf } from '../../../lib/wording.ts'
import styles from './Said.module.css'

/** Who spoke, and when. */
export function Gutter({ who, at, isLive }: { who: string; at: string; isLive?: boolean }) {
  return (
    <div className={styles.gutter}>
      <span className={`caption ${styles.who}`}>{who}</span>
      <time className="value" dateTime={at} title={inFull(at)}>
        {isLive ? 'now' : timeOf(at)}
      </time>
    </div>
  )
}
