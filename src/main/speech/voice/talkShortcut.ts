import { globalShortcut } from 'electron'
import { holdShortcut } from '../../frame/desktopAccess/index.ts'
import { push } from '../../frame/messages/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'

const KEYS = 'CommandOrControl+Shift+Space'

/** Lets the user talk with a press of these keys, whichever application is in front. */
export const registerTalkShortcut = (): boolean =>
  holdShortcut(KEYS, () => push(getMainWindow(), 'chief:pttTrigger'))

/** The keys as this system writes them; null where another application has them. */
export function talkKeys(): string | null {
  if (!globalShortcut.isRegistered(KEYS)) return null
  return process.platform === 'darwin' ? '⌘⇧Space' : 'Ctrl+Shift+Space'
}
