import { join } from 'node:path'
import type { BaseWindow, Dialog, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron'
import { headless } from './browser/start.ts'
import type { FileAnswer, FileQuestion, MessageAnswer, Question } from './dialogs/questions.ts'
import { switches } from './host.ts'
import { standStill } from './ipc-main.ts'
import { getName, getPath } from './paths.ts'
import { ask } from './person.ts'
import { requireReady } from './ready.ts'
import type { BrowserWindow } from './window/browser-window.ts'
import { showQuestion } from './window/dialog-window.ts'

type Served = Pick<Dialog, 'showErrorBox' | 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog'>

/** The arguments of a dialog. The window that it belongs to comes first, if there is one. */
type Call<Options> = [window: BaseWindow, options: Options] | [options: Options]
function optionsOf<Options>(call: Call<Options>): Options {
  requireReady('dialog module can only be used after app is ready')
  return call[call.length - 1] as Options
}
const windowOf = (call: Call<unknown>) =>
  call.length > 1 ? (call[0] as unknown as BrowserWindow) : undefined

/** Whether somebody can see a dialog. Without a display, only a program that controls the browser can. */
const canBeSeen = () => !headless || switches.has('remote-debugging-port')

/** Shows a question. The window that it belongs to takes no input until it is answered. */
async function show(question: Question, window?: BrowserWindow, signal?: AbortSignal): Promise<unknown> {
  if (!canBeSeen() || signal?.aborted) return null
  const release = window?.webContents.holdInput()
  try {
    return await showQuestion(question, window, signal)
  } catch (error) {
    // The window was closed before the question was there, or couldn't be opened.
    console.error(`A question could not be shown: ${(error as Error).message}`)
    return null
  } finally {
    release?.()
  }
}

/**
 * Error boxes that are still open. The application ends once they have been read, or at once if the system asks for
 * that.
 */
const errors = new Set<Promise<unknown>>()
const hurry = new AbortController()
export const errorsAreRead = (): Promise<unknown> => Promise.all(errors)
export const dropErrors = (): void => hurry.abort()

export const dialog: Served = {
  /**
   * In Electron this returns only when the box has been closed. That can't be done here, so the application waits for
   * it before it ends.
   */
  showErrorBox(title, content) {
    console.error(`${title}\n${content}`)
    const question = messageQuestion({ type: 'error', title, message: title, detail: content })
    const read = ask('dialog.showErrorBox', { title, content }, null, () =>
      show(question, undefined, hurry.signal),
    )
    errors.add(read)
    void read.finally(() => errors.delete(read))
  },
  showMessageBox(...call: Call<MessageBoxOptions>) {
    const options = optionsOf(call)
    const question = messageQuestion(options)
    const dismissed = { response: question.cancelId, checkboxChecked: question.checkboxChecked }
    const window = windowOf(call)
    const answer = ask(
      'dialog.showMessageBox',
      options,
      dismissed,
      async () => ((await show(question, window, options.signal)) as MessageAnswer | null) ?? dismissed,
    )
    if (!window && process.platform === 'darwin') standStill(answer)
    return answer
  },
  showOpenDialog(...call: Call<OpenDialogOptions>) {
    const options = optionsOf(call)
    const dismissed = { canceled: true, filePaths: [] }
    return ask('dialog.showOpenDialog', options, dismissed, async () => {
      const filePaths = await choose(openQuestion(options), windowOf(call))
      return filePaths ? { canceled: false, filePaths } : dismissed
    })
  },
  showSaveDialog(...call: Call<SaveDialogOptions>) {
    const options = optionsOf(call)
    const dismissed = { canceled: true, filePath: '' }
    return ask('dialog.showSaveDialog', options, dismissed, async () => {
      const [filePath] = (await choose(saveQuestion(options), windowOf(call))) ?? []
      return filePath ? { canceled: false, filePath } : dismissed
    })
  },
}

function messageQuestion(options: MessageBoxOptions): Question & { readonly kind: 'message' } {
  const buttons = options.buttons?.length ? options.buttons : ['OK']
  const { defaultId = buttons.length === 1 ? 0 : undefined } = options
  return {
    kind: 'message',
    title: options.title || getName(),
    type: (options.type as 'none') ?? 'none',
    message: options.message,
    detail: options.detail ?? '',
    buttons,
    defaultId,
    cancelId: options.cancelId ?? cancelButton(buttons, defaultId),
    checkboxLabel: options.checkboxLabel ?? '',
    checkboxChecked: options.checkboxChecked ?? false,
  }
}

function cancelButton(buttons: readonly string[], defaultId: number | undefined): number {
  const named = buttons.findIndex(label => /^(cancel|no)$/i.test(label.replace('&', '')))
  if (named >= 0) return named
  return defaultId === 0 && buttons.length > 1 ? 1 : 0
}

/** The folder in which the last dialog ended. The next one begins there. */
let latestFolder: string | undefined

const common = ({ message, filters, properties, defaultPath }: OpenDialogOptions | SaveDialogOptions) => ({
  defaultPath: defaultPath ?? '',
  latestFolder: latestFolder ?? getPath('home'),
  message: message ?? '',
  nameLabel: '',
  filters: filters ?? [],
  mayChooseSeveral: false,
  showsHidden: (properties as string[] | undefined)?.includes('showHiddenFiles') ?? false,
})

function openQuestion(options: OpenDialogOptions): FileQuestion {
  const { properties = ['openFile'], buttonLabel } = options
  const isFolder = properties.includes('openDirectory')
  return {
    ...common(options),
    kind: isFolder ? 'folder' : 'file',
    title: options.title ?? (isFolder ? 'Choose a folder' : 'Open'),
    buttonLabel: buttonLabel ?? (isFolder ? 'Choose' : 'Open'),
    mayChooseSeveral: properties.includes('multiSelections'),
  }
}

function saveQuestion(options: SaveDialogOptions): FileQuestion {
  return {
    ...common(options),
    kind: 'save',
    title: options.title ?? 'Save',
    buttonLabel: options.buttonLabel ?? 'Save',
    nameLabel: options.nameFieldLabel ?? 'Name',
  }
}

async function choose(question: FileQuestion, parent?: BrowserWindow): Promise<string[] | null> {
  const answer = (await show(question, parent)) as FileAnswer | null
  if (!answer) return null
  latestFolder = answer.folder
  return answer.names.length > 0 ? answer.names.map(name => join(answer.folder, name)) : [answer.folder]
}
