import { useCallback, useEffect, useReducer } from 'react'
import type { WorkflowEvent } from '../../../../../../contract/index.ts'
import { messageOf, useLatest } from '../../../../../shared/index.ts'
import { announce } from '../../../../../shared/spoken/Announcements.tsx'
import { isUnsaved } from '../steps/edits.ts'
import { ANSWERED, type AnswerKind, type LiveRun, NOTHING_LIVE, runSoFar, runsAfterChange } from './live.ts'

/** Follows all runs of a workflow, whoever has started them, and passes on the user's answers. */
export function useLiveRuns(workflowId: string, onEvent: (event: WorkflowEvent) => void) {
  const [live, change] = useReducer(runsAfterChange, NOTHING_LIVE)
  const heard = useLatest(onEvent)

  useEffect(() => {
    // Events that come while the runs are being read are kept, and applied afterwards.
    let early: WorkflowEvent[] | null = []
    const stop = window.tavik.workflows.onEvent(event => {
      if (event.workflowId !== workflowId) return
      if (early) early.push(event)
      else change(event)
      heard.current(event)
    })
    void readRuns(workflowId)
      .catch(error => {
        change({ type: 'said', message: `The runs under way can’t be shown. ${messageOf(error)}` })
        return []
      })
      .then(runs => {
        change({ type: 'loaded', runs })
        early?.forEach(change)
        early = null
      })
    return stop
  }, [workflowId, heard])

  const shown = useLatest(live.runs)
  /** Answers a step. If the run doesn't go on with that, the result is a failure. */
  const answer = useCallback(
    async (taskId: string, answered: AnswerKind, branch = '') => {
      const item = shown.current.flatMap(run => run.pending).find(pending => pending.taskId === taskId)
      change({ type: 'answered', taskId, answered })
      const { workflows } = window.tavik
      try {
        if (answered === 'approve' && item?.kind === 'approval' && isUnsaved(item.stepId))
          throw new Error(UNSAVED)
        const isTaken = await {
          approve: () => workflows.approve(taskId, item?.corrected),
          skip: () => workflows.skip(taskId),
          cancel: () => workflows.cancel(taskId),
          override: () => workflows.overrideBranch(taskId, branch),
        }[answered]()
        if (!isTaken) {
          const error = 'That step no longer waited for an answer.'
          change({ type: 'gone', taskId })
          change({ type: 'said', message: error })
          return { ok: false, error } as const
        }
      } catch (failure) {
        const error = messageOf(failure)
        change({ type: 'refused', taskId, refusal: error })
        return { ok: false, error } as const
      }
      // The end of a cancelled run is announced anyway.
      if (answered !== 'cancel') announce(`${ANSWERED[answered]}.`)
      return { ok: true } as const
    },
    [shown],
  )

  const say = useCallback((message: string | null) => change({ type: 'said', message }), [])
  return { live, answer, say }
}

const UNSAVED = 'This step has changes that aren’t saved. Save them, then approve it.'

/** The runs that are under way, the newest last. */
async function readRuns(workflowId: string): Promise<LiveRun[]> {
  const { workflows } = window.tavik
  const runs = await workflows.listUnderWay(workflowId)
  const read = runs.map(async ({ id }) =>
    runSoFar(id, await workflows.getRunTasks(id), await workflows.getActivePending(id)),
  )
  return Promise.all(read)
}
