/*
 * Keeps the pause state in one app preference and lets it be read and set through two messages.
 */
import type { PauseState } from '../../contract/index.ts'
import { handle } from '../messages/index.ts'
import { getAppPref, setAppPref } from '../storage/index.ts'

/**
 * `satisfies` holds the values to the contract's type, while `unknown` lets `includes` test
 * unchecked input.
 */
const STATES: readonly unknown[] = ['', 'chief+hr', 'all'] satisfies PauseState[]

/** Which system agents rest, by the user's wish. */
export const getPauseState = (): PauseState => (getAppPref('system_agents_paused') ?? '') as PauseState

export function registerPauseHandlers(): void {
  handle('system:getPauseState', getPauseState)
  handle('system:setPauseState', state => {
    // Other values are dropped without an error.
    if (!STATES.includes(state)) return
    setAppPref('system_agents_paused', state)
    console.log(`[System] Pause state set to: "${state}"`)
  })
}
