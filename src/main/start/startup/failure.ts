import { app } from 'electron'
import { asText, ExplainedError, messageOf } from '../../frame/errors/index.ts'
import {
  appLogPath,
  DatabaseFailure,
  DEFAULT_ROOT,
  isDiskFull,
  logToDisk,
  POINTER_FILE,
  WORKSPACE_DIR,
} from '../../frame/storage/index.ts'
import { endWithMessage } from '../../frame/window/index.ts'
import { giveRestoredBack } from '../../keeping/arrival/index.ts'
import { mendDatabase } from './mendDatabase.ts'

/** A start that is refused; its message is written for the user. */
export class StartRefused extends ExplainedError {}

/** Start-up that can't go on ends the process. */
export async function endStartUp(reason: unknown): Promise<void> {
  logToDisk(`[CRASH] unhandledRejection: ${asText(reason)}`)
  console.error('[CRASH] Start-up ended:', reason)
  try {
    await findWayOn(reason)
  } catch (error) {
    // On a full disk, for example, even the way back to the former workspace can't be noted.
    console.error('[CRASH] Start-up found no way on:', error)
    endWithMessage('DuvevOV could not start', sentenceFor(error))
  }
}

async function findWayOn(reason: unknown): Promise<void> {
  // Only the cause is told. The sentence itself names a path that belongs to the user's own database again by then.
  const fault = reason instanceof DatabaseFailure ? reason.cause : reason
  if (giveRestoredBack(WORKSPACE_DIR, messageOf(fault))) return startAgain()
  if (!(reason instanceof DatabaseFailure && reason.fault === 'damaged')) {
    return endWithMessage('DuvevOV could not start', sentenceFor(reason))
  }
  if (await mendDatabase()) return startAgain()
  // The user has read this in a dialog. It is also written here, since there may be nobody to show one to.
  console.error(sentenceFor(reason))
  app.exit(1)
}

function startAgain(): void {
  app.relaunch()
  app.exit(1)
}

const OTHER_WORKSPACE =
  WORKSPACE_DIR === DEFAULT_ROOT ? '' : ` To use ${DEFAULT_ROOT} instead, delete ${POINTER_FILE} first.`

function sentenceFor(reason: unknown): string {
  if (reason instanceof StartRefused) return reason.sentence
  if (reason instanceof ExplainedError) return reason.sentence + OTHER_WORKSPACE
  const advice = isDiskFull(reason) ? 'Make room on the disk and start it again.' : 'Start it again.'
  return (
    `DuvevOV could not get its workspace ${WORKSPACE_DIR} ready (${messageOf(reason)}). ${advice}` +
    `${OTHER_WORKSPACE} If that does not help, the log says more: ${appLogPath()}`
  )
}
