import { userInfo } from 'node:os'
import type { ConsoleInfo } from '../../../contract/index.ts'
import { handle, onReport } from '../../frame/messages/index.ts'
import { sendOverlayEvent } from '../../frame/orb/index.ts'

/** The conversation that the main window shows. */
let sessionId: string | null = null

export const shownSession = (): string | null => sessionId

export function registerSessionIpc(): void {
  onReport('chief:activeSession', setActiveSession)
  handle('overlay:getConsoleInfo', consoleInfo)
}

/** Tells the voice cockpit which conversation the main window shows; null once that window's page is gone. */
export function setActiveSession(next: string | null): void {
  if (next === sessionId) return
  sessionId = next
  sendOverlayEvent('overlay:consoleInfo', consoleInfo())
}

const consoleInfo = (): ConsoleInfo => ({ sessionId, userName: accountName() })

function accountName(): string {
  try {
    return userInfo().username
  } catch {
    // Some accounts have only a number and no name.
    return ''
  }
}
