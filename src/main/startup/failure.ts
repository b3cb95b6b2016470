import { asText, ExplainedError, messageOf } from '../errors/index.ts'
import { appLogPath, isDiskFull, logToDisk, storageFailure, WORKSPACE_DIR } from '../storage/index.ts'
import { endWithMessage } from '../window/index.ts'

/** A start that is refused; its message is written for the user. */
export class StartRefused extends ExplainedError {}

/** Start-up that can't go on ends the process. */
export function endStartUp(reason: unknown): void {
  logToDisk(`[CRASH] unhandledRejection: ${asText(reason)}`)
  console.error('[CRASH] Start-up ended:', reason)
  endWithMessage('DuvevOV could not start', sentenceFor(reason))
}

function sentenceFor(reason: unknown): string {
  const message = messageOf(reason)
  if (reason instanceof StartRefused || reason === storageFailure()) return message
  const advice = isDiskFull(reason) ? 'Make room on the disk and start it again.' : 'Start it again.'
  return (
    `DuvevOV could not get its workspace ${WORKSPACE_DIR} ready (${message}). ${advice} ` +
    `If that does not help, the log says more: ${appLogPath()}`
  )
}
