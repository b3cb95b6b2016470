import { AsyncLocalStorage } from 'node:async_hooks'
import { ExplainedError } from '../errors/index.ts'

/** Something that the user waits for, and that would be lost if the application ended. */
export interface Work {
  /** What the user calls it, such as “Write a letter” (Ada). */
  readonly name: string
  /** The task that it belongs to, if any. */
  readonly taskId?: string
}

const underWay = new Map<Work, AbortController>()
/** Why no work can begin any more. */
let refusal: string | undefined
const here = new AsyncLocalStorage<Work>()

/**
 * All work that takes a while runs through here, whatever subsystem does it. It is under way until its promise ends,
 * counts as being at work, and has to end early when the signal says so.
 */
export async function doWork<T>(work: Work, run: (signal: AbortSignal) => Promise<T>): Promise<T> {
  expectWork()
  const stop = new AbortController()
  underWay.set(work, stop)
  try {
    return await here.run(work, () => run(stop.signal))
  } finally {
    underWay.delete(work)
  }
}

/** Fails once nothing can begin any more. */
export function expectWork(): void {
  if (refusal) throw new ExplainedError(refusal)
}

export function refuseWork(sentence: string | undefined): void {
  refusal = sentence
}

/**
 * The work within which this is called, however deep. What is still running after the work has ended belongs to none.
 */
export function workHere(): Work | undefined {
  const work = here.getStore()
  return work && underWay.has(work) ? work : undefined
}

export const workUnderWay = (): Work[] => [...underWay.keys()]

export const isAppBusy = (): boolean => underWay.size > 0

export const isTaskUnderWay = (taskId: string): boolean => workUnderWay().some(work => work.taskId === taskId)

/** What those get who wait for a cancelled task. It is no failure, and has no place in the log. */
export const CANCELLED = 'The task was cancelled.'

/** Ends something of the task, and answers whether there was anything. */
type End = (taskId: string) => boolean

const others: End[] = []

/** For what can't be aborted by a signal, such as a question that waits for the user. */
export function endWithTask(end: End): void {
  others.push(end)
}

/** Ends all that belongs to the task. Answers whether there was anything. */
export function cancelTask(taskId: string): boolean {
  const found = [...underWay].filter(([work]) => work.taskId === taskId)
  for (const [, stop] of found) stop.abort(new ExplainedError(CANCELLED))
  const ended = others.filter(end => end(taskId))
  return found.length + ended.length > 0
}
