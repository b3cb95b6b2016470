import { BrowserWindow, dialog, type MessageBoxOptions, type MessageBoxReturnValue } from 'electron'
import { getMainWindow } from './mainWindow.ts'

/** Asks where the user is: over the window with the focus, else over another one, else without any. */
export function askUser(
  options: MessageBoxOptions,
  other: BrowserWindow | null = getMainWindow(),
): Promise<MessageBoxReturnValue> {
  const window = BrowserWindow.getFocusedWindow() ?? other
  return window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options)
}
