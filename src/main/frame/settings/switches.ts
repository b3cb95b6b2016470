import type { PauseState } from '../../../contract/index.ts'
import { handle } from '../messages/index.ts'
import { getAppPref, setAppPref } from '../storage/index.ts'

const AUTO_UPDATE = 'auto_update_enabled'
const PAUSED = 'system_agents_paused'
const COMPUTER_USE = 'computer_use_enabled'
const MODEL = 'computer_use_model'
const ITERATION_CAP = 'computer_use_iteration_cap'

export const getAutoUpdateEnabled = (): boolean => getAppPref(AUTO_UPDATE) === '1'
export const setAutoUpdateEnabled = (enabled: boolean): void => setAppPref(AUTO_UPDATE, enabled ? '1' : '0')

/** Which system agents the user has paused. */
export const getPauseState = (): PauseState => (getAppPref(PAUSED) ?? '') as PauseState

export const isMemoryManagerPaused = (): boolean => getPauseState() === 'all'

const listeners = new Set<() => void>()

/**
 * Calls the listener whenever the user pauses system agents or switches computer use. The function that it returns ends
 * that.
 */
export function onSwitched(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

function switchTo(key: string, state: string): void {
  setAppPref(key, state)
  for (const listener of [...listeners]) listener()
}

export function registerPauseHandlers(): void {
  handle('system:getPauseState', getPauseState)
  handle('system:setPauseState', state => {
    switchTo(PAUSED, state)
    console.log(`[System] Pause state set to: "${state}"`)
  })
}

export const getComputerUseEnabled = (): boolean => getAppPref(COMPUTER_USE) === 'true'
export const setComputerUseEnabled = (enabled: boolean): void => switchTo(COMPUTER_USE, String(enabled))

/** Whether the user has switched it off themselves. It is also off where they have never been at the switch. */
export const isComputerUseRefused = (): boolean => getAppPref(COMPUTER_USE) === 'false'

/** The chosen model for computer use. Null until there is one; callers then have a default of their own. */
export const getCuModelId = (): string | null => getAppPref(MODEL)
export const setCuModelId = (modelId: string): void => setAppPref(MODEL, modelId)

export function getCuIterationCap(): number {
  return allowedCap(Number.parseInt(getAppPref(ITERATION_CAP) ?? '', 10))
}

/**
 * Sets the most steps of a task on the screen. Answers the number that holds now, which can differ from the one asked
 * for.
 */
export function setCuIterationCap(asked: number): number {
  const cap = allowedCap(Math.round(asked))
  setAppPref(ITERATION_CAP, String(cap))
  return cap
}

const allowedCap = (cap: number) => (Number.isNaN(cap) ? 50 : Math.min(Math.max(cap, 10), 200))
