/*
 * Decides whether the setup wizard is due. The stored flag settles it first, then whether the
 * machine had no workspace at this start, and last whether the workspace has agents.
 */
import { existsSync } from 'node:fs'
import type { OnboardingState } from '../../../contract/index.ts'
import { db, getAppPref, POINTER_FILE, REGISTRY_FILE, setAppPref } from '../../frame/storage/index.ts'

/**
 * Whether there was no workspace before this start. Found out when this file loads, since the start itself writes the
 * registry.
 */
export const FRESH_INSTALL_AT_BOOT = !existsSync(POINTER_FILE) && !existsSync(REGISTRY_FILE)

const COMPLETED = 'onboarding_completed'

export const isCompleted = (): boolean => getAppPref(COMPLETED) === '1'
export const setCompleted = (completed: boolean): void => setAppPref(COMPLETED, completed ? '1' : '')

export function isFirstRun(): Pick<OnboardingState, 'firstRun' | 'reason'> {
  if (isCompleted()) return { firstRun: false, reason: null }
  // This holds for the whole run: agents added meanwhile don't end the first run, only the flag
  // does.
  if (FRESH_INSTALL_AT_BOOT) {
    return { firstRun: true, reason: 'fresh-install (no pointer, no registry at boot)' }
  }
  if (!hasAgents()) return { firstRun: true, reason: 'empty workspace (0 agents, no completion flag)' }
  return { firstRun: false, reason: null }
}

function hasAgents(): boolean {
  try {
    return db.get('SELECT 1 FROM agents LIMIT 1') !== null
  } catch (error) {
    console.warn('[Onboarding] agents could not be counted:', error)
    // If the table can't be read it counts as empty, so the wizard is offered and the request
    // doesn't fail.
    return false
  }
}
