import { useEffect, useState } from 'react'
import type { PastRun, WorkflowRun } from '../../../../../../contract/index.ts'
import { nameOfOrigin, senderOf, subjectOf } from '../../../../../../contract/naming.ts'
import { RUN_CANCELLED } from '../../../../../../contract/workflows.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { RegClickable, useAction, useRequest } from '../../../../../shared/index.ts'
import { when } from '../../../../lib/wording.ts'
import { Confirmation } from '../../../layers/Confirmation.tsx'
import { openTask } from '../../../task/openTask.ts'
import { Btn } from '../form/Btn.tsx'
import type { Live, PendingItem } from './live.ts'
import styles from './RunPanel.module.css'

/** How many runs are shown at first, and how many are added at a time. */
const PIECE = 20

interface RunHistoryProps {
  workflowId: string
  live: Live
  waiting: readonly PendingItem[]
  /** The ids of the workflow's agents. */
  team: string
  /** The run about which the user is asked whether to repeat it. */
  asked: PastRun | null
  ask(run: PastRun | null): void
}

/** The runs of a workflow with their results, the newest first. */
export function RunHistory({ workflowId, live, waiting, team, asked, ask }: RunHistoryProps) {
  const [most, setMost] = useState(PIECE)
  const list = useRequest(() => window.tavik.workflows.listRuns(workflowId, most), [workflowId])
  const { value: runs, error, again: reload } = list
  const underWay = live.runs.filter(run => !run.hasFailed)
  const state = [live.ended, ...underWay.map(run => `${run.id} ${run.pending.length}`)].join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list stays until the newer one is there
  useEffect(() => void reload(), [state, most, reload])
  const waits = new Set(waiting.filter(({ answered }) => !answered).map(({ runId }) => runId))
  const opening = useAction(openResult)
  const repeating = useAction(async (id: string) => {
    // A step beside the one that failed may have sent something since the list was read.
    const run = (await window.tavik.workflows.listRuns(workflowId, most)).find(each => each.id === id)
    return run && run.sent.length > 0 ? ask(run) : window.tavik.workflows.runAgain(id)
  })
  const cancelling = useAction(window.tavik.workflows.cancelRun)
  return (
    <>
      <h3 className={`caption ${styles.caption}`}>Run history</h3>
      {runs?.length === 0 && <p className="empty">No runs yet.</p>}
      {error && <p className="empty">{error}</p>}
      <ErrorLine>{opening.error || repeating.error || cancelling.error}</ErrorLine>
      <ul className={styles.runs}>
        {runs?.map(run => (
          <Entry
            key={run.id}
            run={run}
            team={team}
            waits={waits.has(run.id)}
            canRepeat={!repeating.underWay}
            onCancel={() => cancelling.run(run.id)}
            onOpen={() => opening.run(run.id, run.status)}
            onRepeat={() => repeating.run(run.id)}
          />
        ))}
        {runs?.length === most && (
          <li className={styles.older}>
            <Btn variant="ghost" regId="workflows.older-runs" onClick={() => setMost(most + PIECE)}>
              Show older runs
            </Btn>
          </li>
        )}
      </ul>
      <Confirmation
        open={asked !== null}
        regId="workflows.run-again"
        title="Run it again from its first step?"
        action="Run again"
        onConfirm={() => asked && window.tavik.workflows.runAgain(asked.id)}
        onClose={() => ask(null)}
      >
        <span data-tvk-work-of={`${team} ${STRANGERS}`}>{asked?.sent.join(' ')}</span>{' '}
        <strong>Run again, it can happen a second time.</strong>
      </Confirmation>
    </>
  )
}

interface EntryProps {
  run: PastRun
  team: string
  waits: boolean
  canRepeat: boolean
  onCancel(): unknown
  onOpen(): unknown
  onRepeat(): unknown
}

function Entry({ run, team, waits, canRepeat, onCancel, onOpen, onRepeat }: EntryProps) {
  const { id, status, startedAt, triggerContext, remark, repeatedBy, sent, mark } = run
  const context = triggerContext ?? ''
  const state = waits ? 'waiting' : stateOf(run)
  // A mail's subject, and what a step has made of it.
  const theirs = `${team} ${STRANGERS}`
  return (
    <li className={styles.entry}>
      <RegClickable
        as="button"
        regId={`workflows.run-result.${id}`}
        surface="workflows"
        title="Show what came of it"
        className={styles.run}
        data-status={state}
        onClick={onOpen}
      >
        <span className={`caption ${styles.state}`}>{state}</span>
        <span className={`second ${styles.subject}`} dir="auto" data-tvk-work-of={theirs}>
          {nameOfOrigin({ subject: subjectOf(context), sender: senderOf(context) })}
        </span>
        <span className="value">{when(startedAt)}</span>
        <span className={`second ${styles.opens}`}>
          {status === 'completed' && mark}
          <span>OPEN →</span>
        </span>
      </RegClickable>
      {state === 'running' && (
        <Btn variant="ghost" regId={`workflows.cancel-run.${id}`} onClick={onCancel}>
          Cancel
        </Btn>
      )}
      {repeatedBy && <span className="second">Was run again</span>}
      {status === 'failed' && !repeatedBy && (
        <Btn
          variant="ghost"
          regId={`workflows.run-again.${id}`}
          title="From its first step, with what had started it"
          disabled={!canRepeat}
          onClick={onRepeat}
        >
          Run again
        </Btn>
      )}
      {remark && remark !== RUN_CANCELLED && (
        <p className={`second ${styles.remark}`} dir="auto" data-tvk-work-of={theirs}>
          {remark}
        </p>
      )}
      {status === 'failed' &&
        sent.map(sentence => (
          <p key={sentence} className={`second ${styles.sent}`} dir="auto" data-tvk-work-of={theirs}>
            {sentence}
          </p>
        ))}
    </li>
  )
}

/**
 * A run's state in words. If it has left out a step, it is only done in part. If a failed one was answered since, it
 * goes on.
 */
function stateOf({ status, remark }: WorkflowRun): string {
  if (status === 'completed') return remark ? 'done in part' : status
  if (status !== 'failed') return 'running'
  return remark === RUN_CANCELLED ? 'cancelled' : status
}

/** Opens the task at which a run has failed, or else the last one that it has done. */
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
