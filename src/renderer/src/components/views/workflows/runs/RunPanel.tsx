import { useEffect, useState } from 'react'
import type { WorkflowRun, WorkflowStep } from '../../../../../../contract/index.ts'
import { subjectOf } from '../../../../../../contract/naming.ts'
import { RUN_CANCELLED } from '../../../../../../contract/workflows.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { RegClickable, useAction, useRequest } from '../../../../../shared/index.ts'
import { when } from '../../../../lib/wording.ts'
import { openTask } from '../../../task/openTask.ts'
import { Btn } from '../form/Btn.tsx'
import { Switch } from '../form/fields.tsx'
import { useUnsaved } from '../steps/edits.ts'
import { DeletedSteps } from './DeletedSteps.tsx'
import { type Live, type PendingItem, waitsIn } from './live.ts'
import { switchNotices, useNoticesOn } from './notices.ts'
import { type AnswerTo, PendingCards } from './PendingCard.tsx'
import styles from './RunPanel.module.css'

interface RunPanelProps {
  workflowId: string
  live: Live
  waiting: readonly PendingItem[]
  steps: readonly WorkflowStep[]
  answer: AnswerTo
  say(message: string | null): void
}

/** So many runs the history shows at first, and so many come at a time. */
const PIECE = 20

/** The runs that were started here: this panel goes whenever a step is looked at. */
const ownRuns = new Set<string>()

/** Starts runs, shows what waits in them, and tells how the last ones went. */
export function RunPanel({ workflowId, live, waiting, steps, answer, say }: RunPanelProps) {
  const underWay = live.runs.filter(run => !run.hasFailed)
  const isRunning = underWay.some(run => ownRuns.has(run.id))
  const start = useAction(async () => {
    // The chief can press a button that the user can't.
    if (isRunning || steps.length === 0) {
      const error = isRunning ? 'Its last run is still under way.' : 'The workflow has no steps yet.'
      return { ok: false, error } as const
    }
    say(null)
    const started = await window.tavik.workflows.run(workflowId)
    if (started.ok) ownRuns.add(started.runId)
    else say(started.error || 'Failed to start run.')
    return started
  })
  const isStarting = start.underWay || isRunning
  const [most, setMost] = useState(PIECE)
  const {
    value: runs,
    error,
    again: reload,
  } = useRequest(() => window.tavik.workflows.listRuns(workflowId, most), [workflowId])
  const waits = new Set(waiting.filter(({ answered }) => !answered).map(({ runId }) => runId))
  const state = [live.ended, ...underWay.map(run => `${run.id} ${run.pending.length}`)].join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list stays until the newer one is there
  useEffect(() => void reload(), [state, most, reload])
  const opening = useAction(openResult)
  const again = useAction(window.tavik.workflows.runAgain)
  const noticesOn = useNoticesOn()
  const edits = useUnsaved()
  const unsaved = steps.filter(({ id }) => edits.has(id)).map(({ name }) => `“${name}”`)

  return (
    <>
      <div className={styles.start}>
        <Btn regId="workflows.run-now" disabled={isStarting || steps.length === 0} onClick={start.run}>
          {isStarting ? 'Running…' : 'Run now'}
        </Btn>
        {live.message && (
          <span className="second" role="status">
            {live.message}
          </span>
        )}
      </div>
      {waitsIn(underWay).map(why => (
        <p key={why} className={`second ${styles.waits}`} role="status">
          {why}
        </p>
      ))}
      {unsaved.length > 0 && (
        <p className={styles.unsaved}>Changed and not saved, so not part of a run: {unsaved.join(', ')}.</p>
      )}
      <PendingCards items={waiting} waiting={waiting} answer={answer} />
      <DeletedSteps workflowId={workflowId} change={`${steps.length} ${live.ended}`} />
      <h3 className={`caption ${styles.caption}`}>Run history</h3>
      {runs?.length === 0 && <p className="empty">No runs yet.</p>}
      {error && <p className="empty">{error}</p>}
      <ErrorLine>{opening.error || again.error}</ErrorLine>
      <ul className={styles.runs}>
        {runs?.map(({ id, status, startedAt, triggerContext, remark, repeatedBy }) => {
          const shown = waits.has(id) ? 'waiting' : stateOf(status, remark)
          return (
            <li key={id} className={styles.entry} data-failed={status === 'failed' || undefined}>
              <RegClickable
                as="button"
                regId={`workflows.run-result.${id}`}
                surface="workflows"
                title="Show what came of it"
                className={styles.run}
                data-status={shown}
                onClick={() => opening.run(id, status)}
              >
                <span className={styles.state}>{shown}</span>
                <span className={`second cut ${styles.subject}`} dir="auto">
                  {subjectOf(triggerContext ?? '')}
                </span>
                <span className="value">{when(startedAt)}</span>
              </RegClickable>
              {repeatedBy && <span className="second">Was run again</span>}
              {status === 'failed' && !repeatedBy && (
                <Btn
                  variant="ghost"
                  regId={`workflows.run-again.${id}`}
                  title="From its first step, with what had started it"
                  disabled={again.underWay}
                  onClick={() => again.run(id)}
                >
                  Run again
                </Btn>
              )}
              {remark && remark !== RUN_CANCELLED && (
                <p className={`second ${styles.remark}`} dir="auto">
                  {remark}
                </p>
              )}
            </li>
          )
        })}
        {runs?.length === most && (
          <li className={styles.older}>
            <Btn variant="ghost" regId="workflows.older-runs" onClick={() => setMost(most + PIECE)}>
              Show older runs
            </Btn>
          </li>
        )}
      </ul>
      <div className={styles.notices}>
        <Switch
          regId="workflows.toggle-on-notif-toggle"
          label="Notifications"
          className={noticesOn ? styles.on : styles.off}
          checked={noticesOn}
          onChange={switchNotices}
        />
        <p className="second">
          Fires on approval pause, decision pause, and run failure. Only works while the app is open.
        </p>
      </div>
    </>
  )
}

/** One that has left a step out hasn't done all that its user wanted, and one that has been answered goes on. */
function stateOf(status: WorkflowRun['status'], remark: string | null): string {
  if (status === 'completed') return remark ? 'done in part' : status
  if (status !== 'failed') return 'running'
  return remark === RUN_CANCELLED ? 'cancelled' : status
}

/** The sheet of the step at which a run has failed, or else of the last one that it has done. */
async function openResult(runId: string, status: WorkflowRun['status']) {
  const tasks = await window.tavik.workflows.getRunTasks(runId)
  const task =
    status === 'failed'
      ? (tasks.find(each => each.status === 'error') ?? tasks.find(each => each.error))
      : (tasks.findLast(each => each.status === 'done') ?? tasks.at(-1))
  if (!task) return { ok: false, error: 'It ended between two steps. The history says why.' } as const
  openTask(task.id)
  return { ok: true } as const
}
