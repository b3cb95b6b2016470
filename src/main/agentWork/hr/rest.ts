import { ExplainedError } from '../../frame/errors/index.ts'
import { getHrConfig, getPauseState } from '../../frame/settings/index.ts'

const PAUSED = {
  log: 'Paused',
  sentence: 'The HR agent is paused, so nothing was done. Let the system agents run again, then repeat this.',
}
const MISSING = {
  log: 'Not initialized',
  sentence:
    'There is no HR agent yet, so nothing was done. An empty conversation with Kaelo offers to set one up.',
}

/** Whether the user has told the HR agent to rest. */
export const isPaused = (): boolean => getPauseState() !== ''

/** Fails if the user has told the HR agent to rest. */
export function requireUnpaused(): void {
  if (isPaused()) throw new ExplainedError(PAUSED.sentence)
}

function reasonToRest() {
  if (isPaused()) return PAUSED
  const { onboardingComplete, agentId } = getHrConfig()
  return onboardingComplete && agentId ? null : MISSING
}

/** Whether the HR agent does this now; the log says why not. */
export function mayWork(what: string): boolean {
  const reason = reasonToRest()
  if (reason) console.log(`[HrAgent] ${reason.log} — skipping ${what}`)
  return !reason
}

/** Fails if the HR agent doesn't work now. For what a user has asked for. */
export function requireWork(): void {
  const reason = reasonToRest()
  if (reason) throw new ExplainedError(reason.sentence)
}
