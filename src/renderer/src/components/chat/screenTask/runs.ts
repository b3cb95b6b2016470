import type {
  ChiefMessage,
  ComputerUsePushes,
  CuCapReached,
  CuIterationFeed,
  CuNews,
  CuTaskEnded,
  CuTaskStarted,
} from '../../../../../contract/index.ts'
import { createValue } from '../../../lib/value.ts'
import { createRecords } from '../talk/records.ts'

type Payload<C extends keyof ComputerUsePushes> = Parameters<ComputerUsePushes[C]>[0]

/** What is known of a task on the screen, in whatever order it came. */
export interface Run {
  readonly start?: CuTaskStarted
  readonly feed: readonly CuIterationFeed[]
  readonly progress?: Payload<'cu:progress'>
  readonly endsWithEscape?: boolean
  /** A question about a step is open beside the other application. */
  readonly isAsking?: boolean
  /** Set while the task waits for the user, after they have declined an action or after the displays have changed. */
  readonly pause?: Payload<'cu:taskPaused'>
  readonly checkpoint?: CuCapReached
  readonly end?: Omit<CuTaskEnded, 'sessionId'>
}

const STEPS = 40

const UNDISTURBED: Partial<Run> = {
  pause: undefined,
  checkpoint: undefined,
  endsWithEscape: false,
  isAsking: false,
}

/** By the id of the task. */
export const runs = createRecords<Run>()
/** The id of the latest task: only one is under way at a time. */
const latest = createValue<string | null>(null)

export function runAfterNews(run: Run, { channel, payload }: CuNews): Run {
  switch (channel) {
    case 'cu:taskStarted':
      return { ...run, start: payload }
    case 'cu:iteration':
      return { ...run, feed: [...run.feed, payload].slice(-STEPS) }
    case 'cu:progress':
      return { ...run, progress: payload }
    case 'cu:acting':
      return {
        ...run,
        endsWithEscape: payload.isActing && payload.endsWithEscape,
        isAsking: run.isAsking && !payload.isActing,
      }
    case 'cu:taskPaused':
      return { ...run, pause: payload, isAsking: false }
    case 'cu:capReached':
      return { ...run, checkpoint: payload }
    case 'cu:taskResumed':
      return { ...run, pause: undefined, checkpoint: undefined }
    case 'cu:taskEnded':
      return { ...run, ...UNDISTURBED, end: payload }
    case 'cu:actionPending':
      return { ...run, isAsking: true }
  }
}

const newRun: Run = { feed: [] }

function hear(news: CuNews): void {
  const { taskId } = news.payload
  if (news.channel === 'cu:taskStarted') latest.set(taskId)
  runs.set(taskId, runAfterNews(runs.get(taskId) ?? newRun, news))
}

/** Fetches what has happened so far, since the page may be loaded in the middle of a task. */
async function catchUp(): Promise<void> {
  const news = await window.tavik.computerUse.getNews()
  // What has come while this was being fetched is among it, and would count twice.
  for (const { payload } of news) runs.delete(payload.taskId)
  news.forEach(hear)
}

let isFollowing = false

/** Follows all tasks as long as the page lives. Further calls change nothing. */
export function followTasks(): void {
  if (isFollowing) return
  isFollowing = true
  const { computerUse } = window.tavik
  computerUse.onTaskStarted(payload => hear({ channel: 'cu:taskStarted', payload }))
  computerUse.onIteration(payload => hear({ channel: 'cu:iteration', payload }))
  computerUse.onProgress(payload => hear({ channel: 'cu:progress', payload }))
  computerUse.onActing(payload => hear({ channel: 'cu:acting', payload }))
  computerUse.onActionPending(payload => hear({ channel: 'cu:actionPending', payload }))
  computerUse.onTaskPaused(payload => hear({ channel: 'cu:taskPaused', payload }))
  computerUse.onCapReached(payload => hear({ channel: 'cu:capReached', payload }))
  computerUse.onTaskResumed(payload => hear({ channel: 'cu:taskResumed', payload }))
  computerUse.onTaskEnded(payload => hear({ channel: 'cu:taskEnded', payload }))
  catchUp().catch(error =>
    console.warn('[CuTask] What a task did before this page was loaded is missing:', error),
  )
}

/**
 * Takes from a conversation's messages how its tasks have ended. Nobody else knows that of tasks from before the
 * application's start.
 */
export function learnEnds(messages: readonly ChiefMessage[]): void {
  for (const { event } of messages) {
    const end = event?.type === 'taskEnded' ? event.end : null
    if (end?.taskId && !runs.get(end.taskId)?.end) hear({ channel: 'cu:taskEnded', payload: end })
  }
}

/** What an agent does on the screen now for no conversation: it practises. */
export function usePracticeUnderWay(agentId: string): CuTaskStarted | undefined {
  const { start, end } = runs.useRecord(latest.useValue()) ?? newRun
  return start?.agentId === agentId && !start.sessionId && !end ? start : undefined
}

/** The conversation to which the task under way belongs, and whether it waits for its user there. */
export function useTaskUnderWay(): { conversation: string; state: 'waiting' | 'running' } | null {
  const { start, end, pause, checkpoint } = runs.useRecord(latest.useValue()) ?? newRun
  if (!start?.sessionId || end) return null
  return { conversation: start.sessionId, state: pause || checkpoint ? 'waiting' : 'running' }
}
