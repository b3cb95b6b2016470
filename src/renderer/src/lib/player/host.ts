import type { Flow } from '../../../../contract/index.ts'
import { messageOf } from '../../../shared/index.ts'
import { readOpenSurface } from './readSurface.ts'
import { runFlow } from './runFlow.ts'
import { withSecretsCovered } from './secrets.ts'

let installed = false

/** Lets the main process play flows on this page, for as long as the page is open. */
export function installPlayerHost(): void {
  // The type says that the bridge is always there, but a page may be opened without one.
  const player = (window.tavik as Partial<typeof window.tavik> | undefined)?.player
  if (installed || !player) return
  installed = true

  const underWay = new Map<string, AbortController>()
  const play = (flow: Flow, runId: string, signal: AbortSignal) =>
    withSecretsCovered(() =>
      runFlow(flow, label => player.checkpoint(runId, label), {
        readSurface: anchor => readOpenSurface(document, anchor),
        signal,
        // Reported after the end of the run. Before that, nobody would know what it is about.
        onBegun: () => setTimeout(player.begun, 0, runId),
        onUnbegun: reason => setTimeout(player.unbegun, 0, runId, reason),
      }),
    )

  player.onStop(runId => underWay.get(runId)?.abort())
  player.onRun(async ({ flow, runId }) => {
    // The main process repeats the request until the first checkpoint arrives.
    if (underWay.has(runId)) return
    const stop = new AbortController()
    underWay.set(runId, stop)
    const run = await play(flow, runId, stop.signal).catch(error => ({
      flowId: flow.id ?? 'unknown',
      steps: [],
      status: 'failed' as const,
      stoppedAt: messageOf(error),
    }))
    underWay.delete(runId)
    player.done(runId, run)
  })
}
