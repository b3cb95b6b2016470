import styles from './Said.module.css'

const time = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })
const full = new Intl.DateTimeFormat(undefined, { dateStyle: 'full', timeStyle: 'short' })

/** Who spoke, and when. */
export function Gutter({ who, at, isLive }: { who: string; at: string; isLive?: boolean }) {
  const date = new Date(at)
  return (
    <div className={styles.gutter}>
      <span className={`caption ${styles.who}`}>{who}</span>
      <time className="value" dateTime={at} title={full.format(date)}>
        {isLive ? 'now' : time.format(date)}
      </time>
    </div>
  )
}
