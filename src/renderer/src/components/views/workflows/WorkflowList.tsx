/*
 * Draws one button per workflow, in the order in which the list is given. It keeps no state: the
 * parent says which row is open and hears of a press through a callback. The signs for stopped
 * workflows and for news of runs look up their own values by workflow id, so they can change
 * without new props.
 */
import type { Workflow } from '../../../../../contract/index.ts'
import { workflowTitle } from '../../../../../contract/naming.ts'
import { ANYBODY } from '../../../../../contract/workOf.ts'
import { RegClickable } from '../../../../shared/index.ts'
import { RunNews, Stopped } from './Stopped.tsx'
import styles from './WorkflowList.module.css'

interface WorkflowListProps {
  workflows: readonly Workflow[]
  /**
   * While this is undefined, no row is marked as selected.
   */
  openId: string | undefined
  onOpen(id: string): void
}

export function WorkflowList({ workflows, openId, onOpen }: WorkflowListProps) {
  return (
    <ul className={styles.list}>
      {workflows.map(workflow => {
        // The id also ends the control's name, as in "workflows.selected.a1" for "a1".
        // WorkflowsPanel looks for that beginning to know that a row is wanted, so the two must
        // change together.
        const { id, status, triggerType, scheduleCron } = workflow
        return (
          <li key={id}>
            <RegClickable
              as="button"
              regId={`workflows.selected.${id}`}
              surface="workflows"
              selected={id === openId}
              className={id === openId ? `lamp ${styles.row}` : styles.row}
              aria-current={id === openId || undefined}
              onClick={() => onOpen(id)}
            >
              <span className={styles.name} data-tvk-work-of={workflow.study ? ANYBODY : undefined}>
                {workflowTitle(workflow)}
              </span>
              {status === 'draft' && <span className={`caption ${styles.draft}`}>Draft</span>}
              {triggerType === 'scheduled' && <span className="value">{scheduleCron}</span>}
              <Stopped workflowId={id} />
              <RunNews workflowId={id} />
            </RegClickable>
          </li>
        )
      })}
    </ul>
  )
}
