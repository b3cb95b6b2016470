import { app } from 'electron'
import { handle, onReport, push } from '../messages/index.ts'
import { getMainWindow, openMainWindow } from '../window/index.ts'

let refusal: string | null = null

/** What a press on the orb leads to. */
export function answerPresses(): void {
  const refuse = () => openWith('not-available')
  onReport('voice:orbPtt', isPressed => isPressed && refuse())
  onReport('conversation:doorToggle', refuse)
  handle('conversation:refusal', () => {
    const reason = refusal
    refusal = null
    return reason
  })
}

/** Brings up the main window, which says why nobody listens. It may have to open and see to the sign-in first. */
function openWith(reason: string): void {
  refusal = reason
  openMainWindow()
  // A press on the orb leaves another application active, whose windows would stay in front.
  if (process.platform === 'darwin') app.focus({ steal: true })
  push(getMainWindow(), 'conversation:announce', { reason })
}
