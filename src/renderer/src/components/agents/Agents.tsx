import { useRecords } from '../layout/records.ts'
import styles from './Agents.module.css'

/** The workforce at the left edge; folded, each agent is its icon alone. */
export function Agents({ folded }: { folded: boolean }) {
  const { agents } = useRecords()

  return (
    <>
      <div className="head-row">{!folded && <h2 className="caption">Agents</h2>}</div>
      <ul className={styles.list} data-folded={folded || undefined}>
        {agents.value?.map(agent => (
          <li key={agent.id} className={styles.agent} title={folded ? agent.name : undefined}>
            <span
              className={styles.icon}
              style={{ borderColor: agent.color }}
              role="img"
              aria-label={agent.name}
              aria-hidden={!folded}
            >
              {agent.icon}
            </span>
            {!folded && (
              <span className={styles.text}>
                <span className={styles.name}>{agent.name}</span>
                <span className="second">{agent.role.jobTitle}</span>
              </span>
            )}
          </li>
        ))}
      </ul>
      {!folded && agents.error && (
        <p className={`empty ${styles.empty}`} title={agents.error}>
          The agents can’t be listed now.
        </p>
      )}
      {!folded && agents.value?.length === 0 && <p className={`empty ${styles.empty}`}>No agents yet.</p>}
    </>
  )
}
