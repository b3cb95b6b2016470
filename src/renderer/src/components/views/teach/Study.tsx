import type { ModuleRun } from '../../../../../contract/index.ts'
import { ErrorLine } from '../../../../shared/ErrorLine.tsx'
import { RegButton, useAction } from '../../../../shared/index.ts'
import { Elapsed } from '../../controls/Elapsed.tsx'
import { WorkButton } from '../../controls/WorkButton.tsx'
import { openTask } from '../../task/openTask.ts'
import styles from './TeachView.module.css'

/** How a module is being studied: the step that is at work or waits, whose task it opens, and the way to end it all. */
export function Study({ run: { run_id: runId, current } }: { run: ModuleRun }) {
  const ending = useAction(async () => {
    const { ai, workflows } = window.tavik
    // A step at work would go on without its run.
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
