import { getAppPref, setAppPref } from '../storage/index.ts'

const ENABLED = 'computer_use_enabled'
const MODEL = 'computer_use_model'
const ITERATION_CAP = 'computer_use_iteration_cap'

export const getComputerUseEnabled = (): boolean => getAppPref(ENABLED) === 'true'
export const setComputerUseEnabled = (enabled: boolean): void => setAppPref(ENABLED, String(enabled))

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
