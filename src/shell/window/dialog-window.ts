import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type { Rectangle } from 'electron'
import { locate, makeFolder, places, readFolder, startingSpot } from '../dialogs/folders.ts'
import type { DialogRequests, Question } from '../dialogs/questions.ts'
import { blankAddress } from '../pages.ts'
import { openBrowser } from '../runtime.ts'
import type { BrowserWindow } from './browser-window.ts'
import { closePage, openPage, placePage, raisePage } from './page.ts'
import { type Document, installPreload, type PageMessage } from './preload.ts'
import { whenClosed } from './targets.ts'

const color = '#0C1016'
const sizes = {
  message: { width: 460, height: 200 },
  file: { width: 760, height: 520 },
}
/** A longer text scrolls. */
const mostHeight = 520

/**
 * Shows a question in a window of its own, before the one that it belongs to. Null when the person closes it instead of
 * answering, or when its window or the application takes it away.
 */
export async function showQuestion(
  question: Question,
  parent?: BrowserWindow,
  signal?: AbortSignal,
): Promise<unknown> {
  const size = question.kind === 'message' ? sizes.message : sizes.file
  const place = (height: number) =>
    parent && !parent.isDestroyed() ? within(parent.getBounds(), { ...size, height }) : {}
  const bounds = { x: 0, y: 0, ...size, ...place(size.height) }
  const page = await openPage(await openBrowser(), bounds, place(size.height), color)
  const { session, targetId } = page
  const { promise, resolve } = Promise.withResolvers<unknown>()

  const dismiss = () => resolve(null)
  const raise = () => raisePage(page)
  parent?.on('focus', raise)
  parent?.once('closed', dismiss)
  signal?.addEventListener('abort', dismiss)
  whenClosed(targetId, dismiss)
  // Its window may have closed, or the application changed its mind, while the page opened.
  if (parent?.isDestroyed() || signal?.aborted) dismiss()

  const requests: DialogRequests = {
    question: () => question,
    fit(height, room) {
      // A person may have larger text in all windows.
      const zoom = bounds.width / room.width
      const whole = Math.ceil(bounds.height + (Math.min(height, mostHeight) - room.height) * zoom)
      placePage(page, { ...bounds, height: whole, ...place(whole) })
    },
    places,
    start: startingSpot,
    read: readFolder,
    locate,
    makeFolder,
    answer: resolve,
  }
  try {
    void session.send('Page.enable')
    void session.send('Runtime.enable')
    session.on('Page.javascriptDialogOpening', () =>
      session.send('Page.handleJavaScriptDialog', { accept: true }),
    )
    await installPreload(session, { file: 'dialog', source: script() }, [], (document, message) => {
      if (message[0] === 'close') dismiss()
      if (message[0] === 'invoke') void serve(requests, document, message)
    })
    void session.send('Page.navigate', { url: blankAddress('dialog', color) })
    return await promise
  } finally {
    closePage(page)
    parent?.off('focus', raise)
    parent?.off('closed', dismiss)
  }
}

/** In the middle of its window, a little higher. */
function within(outer: Rectangle, { width, height }: { width: number; height: number }): Rectangle {
  return {
    x: Math.max(0, Math.round(outer.x + (outer.width - width) / 2)),
    y: Math.max(0, Math.round(outer.y + (outer.height - height) / 3)),
    width,
    height,
  }
}

/** A refusal travels as a sentence, without the words that Electron puts before an error. */
async function serve(
  requests: DialogRequests,
  document: Document,
  [, name, args, id]: Extract<PageMessage, [kind: 'invoke', ...unknown[]]>,
): Promise<void> {
  try {
    const request = requests[name as keyof DialogRequests] as (...args: unknown[]) => unknown
    document.post('answer', id, { result: { value: await request(...args) } })
  } catch (error) {
    document.post('answer', id, { result: { refusal: (error as Error).message } })
  }
}

const load = createRequire(import.meta.url)
const pageHalf = join(import.meta.dirname, '../page/dialogs')

/** Every function and class of the page's half, and the look. */
function script(): string {
  const modules = readdirSync(pageHalf).filter(name => name.endsWith('.ts'))
  const parts = modules.flatMap(name => Object.values(load(join(pageHalf, name))))
  const style = readFileSync(join(pageHalf, 'dialog.css'), 'utf8')
  return `${parts.join('\n')}\nstartDialog(require('electron').ipcRenderer, ${JSON.stringify(fonts() + style)})`
}

/** As the application has them. Without them the system's own do. */
function fonts(): string {
  const faces = [
    ['Inter', '100 900', '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2'],
    ['JetBrains Mono', '400', '@fontsource/jetbrains-mono/files/jetbrains-mono-latin-400-normal.woff2'],
    ['JetBrains Mono', '600', '@fontsource/jetbrains-mono/files/jetbrains-mono-latin-600-normal.woff2'],
  ] as const
  return faces
    .map(([family, weight, file]) => {
      try {
        const data = readFileSync(load.resolve(file), 'base64')
        return `@font-face{font-family:'${family}';font-weight:${weight};src:url(data:font/woff2;base64,${data})}`
      } catch {
        return ''
      }
    })
    .join('\n')
}
