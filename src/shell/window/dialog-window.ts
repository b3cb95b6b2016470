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
/** The largest height of the window. A longer text scrolls. */
const mostHeight = 520

/**
 * Shows a question in a window of its own, in front of the one that it belongs to. Null if it isn't answered: the
 * person has closed it, or its window or the application has.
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
  // While the page opened, its window may have closed or the application may have withdrawn the question.
  if (parent?.isDestroyed() || signal?.aborted) dismiss()

  const requests: DialogRequests = {
    question: () => question,
    fit(height, room) {
      // If the person uses larger text, the window has to be larger by the same factor.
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

/** A place in the middle of another window, a little above its centre. */
function within(outer: Rectangle, { width, height }: { width: number; height: number }): Rectangle {
  return {
    x: Math.max(0, Math.round(outer.x + (outer.width - width) / 2)),
    y: Math.max(0, Math.round(outer.y + (outer.height - height) / 3)),
    width,
    height,
  }
}

/**
 * Answers a request of the page. An error is sent as its sentence alone, without the text that Electron puts before it.
 */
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

/** The page's script: its style, and every function and class of its folder. */
function script(): string {
  const modules = readdirSync(pageHalf).filter(name => name.endsWith('.ts'))
  const parts = modules.flatMap(name => Object.values(load(join(pageHalf, name))))
  const style = readFileSync(join(pageHalf, 'dialog.css'), 'utf8')
  return `${parts.join('\n')}\nstartDialog(require('electron').ipcRenderer, ${JSON.stringify(fonts() + style)})`
}

/** The application's own fonts. If their files are missing, the page uses the system's. */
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
