import { Icon } from '../../../../../shared/icons.tsx'
import { RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import styles from './AnomalyFlags.module.css'

const SHOWN_CHARS = 120

/** Doubts that agents have raised about each other's notes, until the user has dealt with them. */
export function AnomalyFlags() {
  const flags = useRequest(() => window.tavik.anomalyFlags.list('open'))
  const resolve = useAction(async (id: string) => {
    flags.replace((flags.value ?? []).filter(flag => flag.id !== id))
    try {
      await window.tavik.anomalyFlags.resolve(id)
    } catch (error) {
      await flags.again()
      throw error
    }
  })

  return (
    <section>
      <h3 className="caption">ANOMALY FLAGS</h3>
      <ErrorLine>{resolve.error ?? flags.error}</ErrorLine>
      {flags.value?.length === 0 && <p className={`empty ${styles.none}`}>No open flags.</p>}
      <ul className={styles.flags}>
        {flags.value?.map(({ id, reason, targetAgentId, createdAt, flaggedEntry }) => (
          <li key={id} className={styles.flag}>
            <p className={styles.reason}>
              <Icon name="warning" size={16} /> {reason}
            </p>
            <p className="value">
              {targetAgentId} · {createdAt.slice(0, 10)}
            </p>
            <p className={styles.entry}>
              {flaggedEntry.slice(0, SHOWN_CHARS)}
              {flaggedEntry.length > SHOWN_CHARS && '…'}
            </p>
            <RegButton
              regId={`settings.resolve.${id}`}
              surface="settings"
              className="button small"
              onClick={() => resolve.run(id)}
            >
              RESOLVE
            </RegButton>
          </li>
        ))}
      </ul>
    </section>
  )
}
