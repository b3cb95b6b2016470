import type { PauseState } from '../../contract/index.ts'
import { handle } from '../messages/index.ts'
import { getAppPref, setAppPref } from '../storage/index.ts'

const STATES: readonly unknown[] = ['', 'chief+hr', 'all'] satisfies PauseState[]

const PAUSED = 'system_agents_paused'

/** Which system agents rest, by the user's wish. */
export const getPauseState = (): PauseState => (getAppPref(PAUSED) ?? '') as PauseState

export function registerPauseHandlers(): void {
  handle('system:getPauseState', getPauseState)
  handle('system:setPauseState', state => {
    if (!STATES.includes(state)) return
    setAppPref(PAUSED, state)
    console.log(`[System] Pause state set to: "${state}"`)
  })
}
