import { forUser } from '../../frame/errors/index.ts'
import { restoreOrbPosition, setOverlayCuActive } from '../../frame/orb/index.ts'
import { stopActing } from './acting.ts'
import { stripHarnessCommentary } from './commentary.ts'
import { broadcast } from './news.ts'
import { tellConversation } from './report.ts'
import { finalizeCuTask, runCuSelfCheck } from './store.ts'
import { type ActiveCuTask, releaseTask, TaskEnd } from './task.ts'

/**
 * Ends a task and tells everybody. If a part of this fails, the others are done all the same, so that the next task can
 * start.
 */
export function finish(task: ActiveCuTask, error: unknown): void {
  const { taskId, sessionId, goal, targetName, iteration: iterations } = task
  const end = endOf(task, error)
  const { state, message: detail, expectationResult } = end
  const cost = { iterations, ...task.model.usage() }
  const hasBegun = iterations > 0 || error instanceof TaskEnd
  // The reason stands in the conversation and not in the log, since the model's words can repeat what it has typed.
  console.log(`[CU:start] terminal: ${state} after ${iterations} step(s)`)
  const steps = [
    // Aborts whatever is still being done for the task.
    () => task.end(end),
    stopActing,
    () => setOverlayCuActive(false),
    restoreOrbPosition,
    () => releaseTask(task),
    () => finalizeCuTask(taskId, hasBegun ? state : 'FAILED', cost, expectationResult),
    () => broadcast('cu:taskEnded', { sessionId, taskId, state, detail, expectationResult, cost }),
    () => {
      const told = state === 'DONE' ? stripHarnessCommentary(detail) : detail
      const ended = { taskId, state, detail: told, expectationResult, cost }
      if (sessionId) tellConversation(sessionId, { goal, targetApp: targetName, end: ended })
    },
  ]
  for (const step of steps) {
    try {
      step()
    } catch (failure) {
      console.error(`[CU:start] The end of task ${taskId} was not completed:`, failure)
    }
  }
}

function endOf(task: ActiveCuTask, error: unknown): TaskEnd {
  // A stop makes what is under way fail with errors of its own. The reason of the stop is what counts.
  if (task.signal.aborted) return task.signal.reason
  if (error instanceof TaskEnd) return error
  const reason = forUser(error, 'The computer-use task')
  return new TaskEnd('HALTED', `${task.iteration > 0 ? 'Engine error' : 'Task failed to start'}: ${reason}`)
}

/** At the start: what the last process has left open is closed, and its conversation hears of it. */
export const checkTasks = () =>
  runCuSelfCheck(({ id: taskId, sessionId, goal, targetApp, iterations }) => {
    const cost = { iterations, tokensIn: 0, tokensOut: 0, cacheRead: 0, cacheCreation: 0 }
    const detail = 'DuvevOV ended in the middle of the task. What was done until then stays done.'
    const end = { taskId, state: 'ORPHANED', detail, expectationResult: null, cost } as const
    if (sessionId) tellConversation(sessionId, { goal, targetApp, end })
  })
