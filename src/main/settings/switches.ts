import type { PauseState } from '../../contract/index.ts'
import { handle } from '../messages/index.ts'
import { getAppPref, setAppPref } from '../storage/index.ts'

const AUTO_UPDATE = 'auto_update_enabled'
const PAUSED = 'system_agents_paused'
const COMPUTER_USE = 'computer_use_enabled'
/** Empty once the user has been asked about it. */
const EARLIER_COMPUTER_USE = 'computer_use_earlier'
const MODEL = 'computer_use_model'
const ITERATION_CAP = 'computer_use_iteration_cap'

export const getAutoUpdateEnabled = (): boolean => getAppPref(AUTO_UPDATE) === '1'
export const setAutoUpdateEnabled = (enabled: boolean): void => setAppPref(AUTO_UPDATE, enabled ? '1' : '0')

/** Which system agents rest, by the user's wish. */
export const getPauseState = (): PauseState => (getAppPref(PAUSED) ?? '') as PauseState

export const isMemoryManagerPaused = (): boolean => getPauseState() === 'all'

const listeners = new Set<() => void>()

/** Runs as soon as the user pauses system agents or switches computer use, until the function returned is called. */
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
export function setComputerUseEnabled(enabled: boolean): void {
  setAppPref(EARLIER_COMPUTER_USE, '')
  switchTo(COMPUTER_USE, String(enabled))
}

/** In earlier versions it stood for less, and nothing left the computer. It is off until the user has answered. */
export function doubtEarlierComputerUse(): void {
  if (getAppPref(EARLIER_COMPUTER_USE) !== null) return
  const wasOn = getComputerUseEnabled()
  setAppPref(EARLIER_COMPUTER_USE, wasOn ? '1' : '')
  if (wasOn) setAppPref(COMPUTER_USE, 'false')
}

export const wasComputerUseEnabled = (): boolean => getAppPref(EARLIER_COMPUTER_USE) === '1'

/** Null until one is chosen: the caller has its own default. */
export const getCuModelId = (): string | null => getAppPref(MODEL)
export const setCuModelId = (modelId: string): void => setAppPref(MODEL, modelId)

export function getCuIterationCap(): number {
  return allowedCap(Number.parseInt(getAppPref(ITERATION_CAP) ?? '', 10))
}

/** Answers the cap that is in force now, which can differ from the one asked for. */
export function setCuIterationCap(asked: number): number {
  const cap = allowedCap(Math.round(asked))
  setAppPref(ITERATION_CAP, String(cap))
  return cap
}

const allowedCap = (cap: number) => (Number.isNaN(cap) ? 50 : Math.min(Math.max(cap, 10), 200))
