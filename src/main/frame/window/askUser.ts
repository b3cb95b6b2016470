import { BrowserWindow, dialog, type MessageBoxOptions, type MessageBoxReturnValue } from 'electron'
import { getMainWindow } from './mainWindow.ts'

/** Asks the user in a dialog, which belongs to the window with the focus, else to another one, else to none. */
export function askUser(
  options: MessageBoxOptions,
  other: BrowserWindow | null = getMainWindow(),
): Promise<MessageBoxReturnValue> {
  const window = BrowserWindow.getFocusedWindow() ?? other
  return window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options)
}
