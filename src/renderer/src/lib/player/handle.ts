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
    /** For drivers outside the page: plays a flow without the main process. */
    __tvkPlayer?: typeof driverHandle
  }
}

window.__tvkPlayer = driverHandle
