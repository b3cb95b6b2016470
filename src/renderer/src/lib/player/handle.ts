import type { Flow } from '../../../../contract/index.ts'
import { setReducedMotion } from './pacing.ts'
import { runFlow } from './runFlow.ts'

const KEPT = 200
const lastCheckpoints: string[] = []

const driverHandle = {
  run: (flow: Flow) =>
    runFlow(flow, label => {
      lastCheckpoints.push(`${Date.now()}:${label}`)
      if (lastCheckpoints.length > KEPT) lastCheckpoints.shift()
    }),
  lastCheckpoints,
  setReducedMotion,
}

declare global {
  interface Window {
    /** Plays a flow without the main process. For programs that control this page from outside. */
    __tvkPlayer?: typeof driverHandle
  }
}

window.__tvkPlayer = driverHandle
