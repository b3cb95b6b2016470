import type { BaseWindow, Dialog, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron'
import { ask, tell } from './person.ts'

type Served = Pick<Dialog, 'showErrorBox' | 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog'>

/** Dialogs take the window that they belong to first, or none. */
type Call<Options> = [window: BaseWindow, options: Options] | [options: Options]
const optionsOf = <Options>(call: Call<Options>): Options => call[call.length - 1] as Options

export const dialog: Served = {
  showErrorBox(title, content) {
    console.error(`${title}\n${content}`)
    tell('dialog.showErrorBox', { title, content })
  },
  showMessageBox(...call: Call<MessageBoxOptions>) {
    const options = optionsOf(call)
    const response = options.cancelId ?? cancelButton(options.buttons ?? [])
    return ask('dialog.showMessageBox', options, {
      response,
      checkboxChecked: options.checkboxChecked ?? false,
    })
  },
  showOpenDialog: (...call: Call<OpenDialogOptions>) =>
    ask('dialog.showOpenDialog', optionsOf(call), { canceled: true, filePaths: [] }),
  showSaveDialog: (...call: Call<SaveDialogOptions>) =>
    ask('dialog.showSaveDialog', optionsOf(call), { canceled: true, filePath: '' }),
}

function cancelButton(buttons: readonly string[]): number {
  return Math.max(
    0,
    buttons.findIndex(label => /^(cancel|no)$/i.test(label.replace('&', ''))),
  )
}
