import { randomUUID } from 'node:crypto'
import type { Flow, FlowRun } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { handleOk, onReport, push } from '../../../frame/messages/index.ts'
import { getMainWindow } from '../../../frame/window/index.ts'
import { inLine } from '../../../frame/work/index.ts'
import { makeCaptureDir, takeWindowPicture } from './pictures.ts'

export interface PlayerRunResult {
  readonly flowRun: FlowRun
  /** The files of the pictures, as they were taken. */
  readonly screenshots: readonly string[]
}

interface PendingRun {
  readonly folder: string
  /** How many checkpoints the page has reported. */
  reports: number
  /** How many pictures were taken, including those that couldn't be saved. */
  taken: number
  readonly screenshots: string[]
  readonly end: (run: FlowRun) => void
}

interface Limits {
  /** Aborted once the user wants the run to stop. The page then answers what was done by then. */
  readonly signal?: AbortSignal
  readonly timeoutMs?: number
  /**
   * Called when something that the run has started is still being prepared at its end. What it answers is called once that
   * has begun or, with the reason, can't.
   */
  readonly onHandedOver?: () => (whyUnbegun?: string) => void
  /** Whether the page prepares what it starts. All else goes on in this process if the page is gone. */
  readonly isPreparedByPage?: boolean
}

const ASK_AGAIN_MS = 500
/** How long the application takes to end once its window has closed. */
const ENDING_MS = 3000

const pendingRuns = new Map<string, PendingRun>()

/** Runs that have ended, but have started something that is still being prepared. */
const handedOver = new Map<string, (whyUnbegun?: string) => void>()

const PAGE_GONE = 'The window was closed or loaded anew while it was being prepared. Ask for it again.'

/** Plays a flow on the main window. One at a time: two would type into each other's forms. */
export const runFlowOnRenderer = (
  flow: Flow,
  captureDir: string,
  limits: Limits = {},
): Promise<PlayerRunResult> => inLine('flows', () => play(flow, captureDir, limits))

async function play(
  flow: Flow,
  folder: string,
  { signal, timeoutMs = 60_000, onHandedOver, isPreparedByPage }: Limits,
): Promise<PlayerRunResult> {
  const window = getMainWindow()
  if (!window) throw new ExplainedError('main window not available — cannot drive the Player')
  await makeCaptureDir(folder)
  const unbegun: FlowRun = { flowId: flow.id, steps: [], status: 'stopped' }
  if (signal?.aborted) return { flowRun: unbegun, screenshots: [] }

  const { promise, resolve, reject } = Promise.withResolvers<FlowRun>()
  const runId = randomUUID()
  const run: PendingRun = { folder, reports: 0, taken: 0, screenshots: [], end: resolve }
  const stop = () => {
    push(window, 'player:stop', runId)
    if (run.reports === 0) resolve(unbegun)
  }
  const late = setTimeout(() => {
    // Stopped first. Whatever the page did after this would be reported as not done.
    stop()
    const where =
      run.reports > 0 ? `'${unfinishedStep(flow, run.reports)}' was not finished` : 'it never began'
    reject(new ExplainedError(`Player run '${flow.id}' did not complete within ${timeoutMs}ms: ${where}`))
  }, timeoutMs)
  const gone = () => reject(new ExplainedError(`The main window was closed during '${flow.id}'.`))
  // If the page is loaded again, it knows nothing about a run that has begun.
  const reloaded = () => {
    if (run.reports > 0) reject(new ExplainedError(`The main window was loaded anew during '${flow.id}'.`))
  }
  const page = window.webContents
  window.once('closed', gone)
  page.once('render-process-gone', gone)
  page.on('did-navigate', reloaded)
  signal?.addEventListener('abort', stop)

  pendingRuns.set(runId, run)
  // Repeated, since a page that is still loading doesn't receive it.
  const ask = () => run.reports === 0 && push(window, 'player:run', { flow, runId })
  const asking = setInterval(ask, ASK_AGAIN_MS)
  ask()
  try {
    const flowRun = await promise
    if (onHandedOver && flowRun.steps.at(-1)?.isHandedOver) {
      const settle = onHandedOver()
      const end = (whyUnbegun?: string) => {
        handedOver.delete(runId)
        page.off('did-navigate', lost)
        window.off('closed', closed)
        settle(whyUnbegun)
      }
      const lost = () => end(isPreparedByPage ? PAGE_GONE : undefined)
      // Where the whole application ends, the next start tells of it.
      const closed = () => setTimeout(lost, ENDING_MS)
      page.once('did-navigate', lost)
      window.once('closed', closed)
      handedOver.set(runId, end)
    }
    return { flowRun, screenshots: run.screenshots }
  } finally {
    pendingRuns.delete(runId)
    clearTimeout(late)
    clearInterval(asking)
    window.off('closed', gone)
    page.off('render-process-gone', gone)
    page.off('did-navigate', reloaded)
    signal?.removeEventListener('abort', stop)
  }
}

/**
 * The control of the step that the page is working on. The first report is for the start, and then there is one for
 * each step with a checkpoint.
 */
function unfinishedStep({ steps }: Flow, reports: number): string | undefined {
  const next = steps.filter(step => step.checkpoint)[reports - 1] ?? steps.at(-1)
  return next?.controlId
}

let registered = false

/** Serves the page's half of a run: it waits for each picture before it goes on. */
export function registerPlayerBridge(): void {
  if (registered) return
  registered = true
  handleOk('player:checkpoint', async ({ runId, label }) => {
    const run = pendingRuns.get(runId)
    const window = getMainWindow()
    if (!run || !window) return { ok: false }
    run.reports++
    const file = await takeWindowPicture(window, label, run)
    run.screenshots.push(file)
    return { file }
  })
  onReport('player:done', ({ runId, run }) => pendingRuns.get(runId)?.end(run))
  onReport('player:begun', ({ runId }) => handedOver.get(runId)?.())
  onReport('player:unbegun', ({ runId, reason }) => handedOver.get(runId)?.(reason))
}
