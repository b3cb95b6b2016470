// Runs inside Electron. Questions to the user are sent to the test instead, in the same form as by the project's own
// shell (src/shell/person.ts).

import { createRequire } from 'node:module'
import type { MessageBoxOptions } from 'electron'

const electron: typeof import('electron') = createRequire(import.meta.url)('electron')
const { app, dialog, globalShortcut, Notification, shell } = electron

/**
 * Only code that reads process.platform after this sees the other value. It is defined anew
 * because Node doesn't let it be assigned.
 */
const platform = process.env.DUVEVOV_PLATFORM
if (platform) Object.defineProperty(process, 'platform', { value: platform })

/**
 * A question's id is its index here. Entries stay after their answer, so later ids don't shift; a
 * second answer to the same question has no effect, as its promise is already settled.
 */
const questions: ((value: unknown) => void)[] = []
const shortcuts = new Map<string, () => void>()
let latest: InstanceType<typeof Notification> | undefined

const acts: { readonly [act: string]: (details: { accelerator: string }) => unknown } = {
  'app.activate': () => app.emit('activate', {}, true),
  'globalShortcut.press': ({ accelerator }) => shortcuts.get(accelerator)?.(),
  'notification.click': () => latest?.emit('click', {}),
}

interface Message {
  readonly answer?: number
  readonly value?: unknown
  readonly act?: string
  readonly details?: unknown
}
process.on('message', ({ answer, value, act, details }: Message) => {
  // The first question has the id 0, so this compares with undefined instead of testing for truth.
  if (answer !== undefined) questions[answer]?.(value)
  if (act !== undefined) acts[act]?.(details as { accelerator: string })
})

const tell = (what: string, details: unknown) => void process.send?.({ tell: what, details })

function ask(question: string, details: unknown, dismissed: unknown): Promise<unknown> {
  return new Promise(resolve => {
    // push returns the new length, so the first question gets 1 - 1 = 0. An answer of null or
    // undefined counts as dismissed, while false, 0 and '' are passed on as they are.
    const id = questions.push(value => resolve(value ?? dismissed)) - 1
    process.send?.({ ask: question, id, details })
  })
}

/**
 * Without a cancelId, ['Delete', 'Cancel'] gives 1. For ['OK'] findIndex gives -1, which Math.max
 * raises to 0, so there is always a valid index.
 */
const cancelButton = ({ buttons = [], cancelId }: MessageBoxOptions) =>
  cancelId ??
  Math.max(
    0,
    buttons.findIndex(label => /^(cancel|no)$/i.test(label)),
  )

/** The arguments of a dialog. Its options come last, after the window to which it belongs. */
type Call<Options> = [...window: unknown[], options: Options]
const last = <Options>(call: Call<Options>) => call[call.length - 1] as Options

Object.assign(dialog, {
  showErrorBox: (title: string, content: string) => void ask('dialog.showErrorBox', { title, content }, null),
  showMessageBox: (...call: Call<MessageBoxOptions>) =>
    ask('dialog.showMessageBox', last(call), { response: cancelButton(last(call)), checkboxChecked: false }),
  showOpenDialog: (...call: Call<unknown>) =>
    ask('dialog.showOpenDialog', last(call), { canceled: true, filePaths: [] }),
  showSaveDialog: (...call: Call<unknown>) =>
    ask('dialog.showSaveDialog', last(call), { canceled: true, filePath: '' }),
})
Object.assign(shell, {
  openExternal: async (url: string) => tell('shell.openExternal', { url: new URL(url).href }),
  // An empty string is how Electron reports that the path was opened.
  openPath: async (path: string) => {
    tell('shell.openPath', { path })
    return ''
  },
  showItemInFolder: (path: string) => tell('shell.showItemInFolder', { path }),
})
Object.assign(app, {
  relaunch: (options: unknown) => tell('app.relaunch', options),
  setBadgeCount: (count: number) => {
    tell('app.setBadgeCount', { count })
    return true
  },
})
Object.assign(globalShortcut, {
  // Registering an accelerator again replaces its callback, and 'globalShortcut.press' calls the
  // latest.
  register: (accelerator: string, callback: () => void) => {
    shortcuts.set(accelerator, callback)
    return true
  },
})
// This has to be a function and not an arrow, because it needs the notification as `this`. The
// last one shown is what 'notification.click' clicks.
Notification.prototype.show = function () {
  latest = this
  const { title, body, silent } = this
  tell('notification.show', { title, body, silent })
}
