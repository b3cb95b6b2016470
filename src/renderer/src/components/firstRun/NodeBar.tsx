/*
 * Draws the steps of the first run as a row of marks, purely from the position it is given. It
 * keeps no state, so it is right as soon as the pipeline passes a new position.
 */
import { Icon } from '../../../shared/icons.tsx'
import styles from './NodeBar.module.css'
import { NODES, type NodeId, type Position } from './nodes.ts'

export function NodeBar(position: Position) {
  return (
    <ol className={`plain ${styles.bar}`} aria-label="Steps">
      {NODES.map(({ id, label, sublabel }) => {
        const status = getStatus(position, id)
        return (
          <li
            key={id}
            className={styles.node}
            data-status={status}
            aria-current={status === 'active' ? 'step' : undefined}
          >
            <span className={styles.circle} aria-label={status} role="img">
              {status === 'complete' ? <Icon name="check" size={16} /> : <span className={styles.dot} />}
            </span>
            <span className={styles.label}>{label}</span>
            <span className={styles.sublabel}>{sublabel}</span>
          </li>
        )
      })}
    </ol>
  )
}

/**
 * Being complete wins over being active. With core as the active node and also among the completed
 * ones, core gets the check mark and no step is marked as the current one.
 */
function getStatus({ activeNode, completedNodes }: Position, id: NodeId) {
  if (completedNodes.includes(id)) return 'complete'
  return id === activeNode ? 'active' : 'pending'
}
