import { BrowserWindow, dialog, type MessageBoxOptions, type MessageBoxReturnValue } from 'electron'
import { getMainWindow } from './mainWindow.ts'

/**
 * Asks the user in a dialog, which belongs to the window with the focus, else to another one, else to none. If its window
 * closes first, that counts as dismissed: macOS may never answer such a dialog.
 */
export async function askUser(
  options: MessageBoxOptions & { readonly cancelId: number },
  other: BrowserWindow | null = getMainWindow(),
): Promise<MessageBoxReturnValue> {
  const window = BrowserWindow.getFocusedWindow() ?? other
  if (!window) return dialog.showMessageBox(options)
  const { promise: dismissed, resolve } = Promise.withResolvers<MessageBoxReturnValue>()
  const dismiss = () => resolve({ response: options.cancelId, checkboxChecked: false })
  window.once('closed', dismiss)
  try {
    return await Promise.race([dialog.showMessageBox(window, options), dismissed])
  } finally {
    window.off('closed', dismiss)
  }
}
