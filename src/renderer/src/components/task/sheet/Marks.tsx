import type { Task } from '../../../../../contract/index.ts'
import { statusColor, statusLabel } from './status.ts'
import styles from './TaskDetailPanel.module.css'
import type { TaskDetailProps } from './TaskDetailPanel.tsx'

const PLATFORM = 'platform:'

/** How the task stands, which service did it, and whether the user found it wrong. */
export function Marks({ task, C }: Pick<TaskDetailProps, 'C'> & { readonly task: Task }) {
  const { status, flagged, meta } = task
  return (
    <>
      <span className={styles.status} style={{ color: statusColor(status, C) }}>
        <span className={status === 'running' ? `${styles.dot} ${styles.glowing} pulse` : styles.dot} />
        {statusLabel(status)}
      </span>
      {meta.providerUsed?.startsWith(PLATFORM) && (
        <span className="badge" style={{ color: C.blue }}>
          {meta.providerUsed.slice(PLATFORM.length).toUpperCase()}
        </span>
      )}
      {flagged && (
        <span className="badge" style={{ color: '#FF3D00' }}>
          ⚑ FLAGGED
        </span>
      )}
    </>
  )
}
