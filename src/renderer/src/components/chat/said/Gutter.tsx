import type { Said } from '../../../../shared/conversation/entry.ts'
import { inFull, timeOf } from '../../../lib/wording.ts'
import styles from './Said.module.css'

interface GutterProps extends Pick<Said, 'at' | 'isLive' | 'mark'> {
  who: string
}

/** Says who spoke and when, and marks a reply that has changed nothing. */
export function Gutter({ who, at, isLive, mark }: GutterProps) {
  return (
    <div className={styles.gutter}>
      <span className={`caption ${styles.who}`}>{who}</span>
      <time className="value" dateTime={at} title={inFull(at)}>
        {isLive ? 'now' : timeOf(at)}
      </time>
      {mark && <span className={styles.mark}>{mark}</span>}
    </div>
  )
}
