/*
 * Answers the setup wizard's requests for its state, for saving progress, and for completing or
 * restarting it. Completion is a flag in the workspace's database, while progress lies in a file
 * of its own, so completing and resetting change both. The state is read afresh for each request,
 * except for `freshInstall`, which is fixed for the whole run.
 */
import type { OnboardingState } from '../../../contract/index.ts'
import { handle } from '../../frame/messages/index.ts'
import { activeRoot } from '../../frame/storage/index.ts'
import { FRESH_INSTALL_AT_BOOT, isCompleted, isFirstRun, setCompleted } from './firstRun.ts'
import { deleteProgress, readProgress, saveProgress } from './progress.ts'

const FIRST_STEP = 'core'

export function registerOnboardingIpc(): void {
  handle('onboarding:getState', getState)
  handle('onboarding:saveProgress', saveProgress)
  handle('onboarding:complete', () => {
    // The flag comes first: if it can't be stored, the progress is still there to resume from.
    setCompleted(true)
    deleteProgress()
    console.log('[Onboarding] COMPLETED — flag set in workspace DB, progress file cleared')
    return true
  })
  handle('onboarding:reset', () => {
    setCompleted(false)
    saveProgress({ activeNode: FIRST_STEP, completedNodes: [] })
    console.log('[Onboarding] RESET — wizard will run again from the top (deliberate re-run from Settings)')
    return true
  })
}

function getState(): OnboardingState {
  const { firstRun, reason } = isFirstRun()
  const completed = isCompleted()
  const progress = readProgress()
  const why = reason ? ` (${reason})` : ''
  const resume = progress?.activeNode ?? 'none'
  console.log(`[Onboarding] state: firstRun=${firstRun}${why} completed=${completed} resume=${resume}`)
  return {
    firstRun,
    reason,
    freshInstall: FRESH_INSTALL_AT_BOOT,
    completed,
    progress,
    workspaceRoot: activeRoot(),
  }
}
