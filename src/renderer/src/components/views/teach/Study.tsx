import type { ModuleRun } from '../../../../../contract/index.ts'
import { ErrorLine, RegButton, useAction } from '../../../../shared/index.ts'
import { Elapsed } from '../../controls/Elapsed.tsx'
import { WorkButton } from '../../controls/WorkButton.tsx'
import { openTask } from '../../task/openTask.ts'
import styles from './TeachView.module.css'

/**
 * Shows how a module is being studied. The step that is at work or waits opens its task, and the study can be ended.
 */
export function Study({ run: { run_id: runId, current } }: { run: ModuleRun }) {
  const ending = useAction(async () => {
    const { ai, workflows } = window.tavik
    // Without this, the step at work would go on after its run was cancelled.
    if (current) await ai.cancel(current.taskId)
    return workflows.cancelRun(runId)
  })
  return (
    <>
      <div className={styles.underWay}>
        {current && (
          <RegButton
            regId="teach.open-task"
            surface="teach"
            className={styles.task}
            title="Open its task"
            onClick={() => openTask(current.taskId)}
          >
            {current.step}
            {current.since && (
              <>
                {' · '}
                <Elapsed since={current.since} />
              </>
            )}
          </RegButton>
        )}
        <WorkButton
          regId="teach.end-study"
          surface="teach"
          className="button small"
          underWay={ending.underWay}
          onClick={ending.run}
        >
          Stop
        </WorkButton>
      </div>
      <ErrorLine>{ending.error}</ErrorLine>
    </>
  )
}
