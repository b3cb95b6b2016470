import { setTimeout as sleep } from 'node:timers/promises'
import type { ScreenRect } from '../../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { clip } from '../text/index.ts'

const TIMEOUT_MS = 10_000
const LOADING_MS = 5000

type Send = <Result>(method: string, params?: object) => Promise<Result>

/** The browser hasn't answered, though it may have carried the command out. */
class NoAnswer extends ExplainedError {}

interface Reply {
  readonly id?: number
  readonly result?: unknown
  readonly error?: { readonly message: string }
}

/** Sends a tab commands of the debugging protocol, one after the other. */
async function withTab<Result>(
  address: string,
  work: (send: Send) => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  signal?.throwIfAborted()
  const socket = new WebSocket(address)
  let last = 0
  const opened = new Promise((done, failed) => {
    socket.addEventListener('open', done)
    socket.addEventListener('close', () => failed(new ExplainedError('The browser tab can’t be reached.')))
  })
  const late = setTimeout(() => socket.close(), TIMEOUT_MS)
  const send: Send = async <Answer>(method: string, params: object = {}) => {
    const id = ++last
    const reply = await new Promise<Reply>((done, failed) => {
      const late = setTimeout(() => failed(new NoAnswer(`CDP command timeout: ${method}`)), TIMEOUT_MS)
      const end = () => {
        clearTimeout(late)
        socket.removeEventListener('message', read)
        socket.removeEventListener('close', gone)
      }
      const gone = () => {
        end()
        failed(signal?.reason ?? new NoAnswer('The browser tab was closed before it answered.'))
      }
      const read = ({ data }: MessageEvent) => {
        const message: Reply = JSON.parse(String(data))
        if (message.id !== id) return
        end()
        done(message)
      }
      socket.addEventListener('message', read)
      socket.addEventListener('close', gone)
      socket.send(JSON.stringify({ id, method, params }))
    })
    if (reply.error) throw new ExplainedError(`CDP error: ${reply.error.message}`)
    return reply.result as Answer
  }
  const end = () => socket.close()
  signal?.addEventListener('abort', end)
  try {
    await opened
    clearTimeout(late)
    return await work(send)
  } finally {
    clearTimeout(late)
    signal?.removeEventListener('abort', end)
    end()
  }
}

interface Evaluation {
  readonly result?: { readonly value?: unknown }
  readonly exceptionDetails?: {
    readonly text: string
    readonly exception?: { readonly description?: string }
  }
}

/** The expression's value, or null when it has none that can be told. */
async function evaluate(send: Send, expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await send<Evaluation>('Runtime.evaluate', {
    expression,
    returnByValue: true,
    awaitPromise: true,
  })
  if (!exceptionDetails) return result?.value ?? null
  const { text, exception } = exceptionDetails
  throw new ExplainedError((exception?.description ?? text).split('\n', 1)[0] ?? text)
}

/**
 * Opens a page, and waits until it can be read. A slow one goes on loading after a while. Only pages of the web are
 * opened: agents could otherwise read any file of this computer here.
 */
export async function cdpNavigate(address: string, url: string): Promise<void> {
  if (!['http:', 'https:'].includes(URL.parse(url)?.protocol ?? '')) {
    throw new ExplainedError(
      `Agents open only addresses that begin with http:// or https://, so “${clip(url, 100)}” was not opened.`,
    )
  }
  await withTab(address, async send => {
    const { errorText } = await send<{ errorText?: string }>('Page.navigate', { url })
    if (errorText) throw new ExplainedError(`The browser could not open ${url} (${errorText}).`)
    for (const end = Date.now() + LOADING_MS; Date.now() < end && (await isLoading(send)); await sleep(50));
  })
}

/**
 * Whether the page still loads. Without an answer it counts as loaded, since a page that shows a message of its own
 * gives none.
 */
const isLoading = (send: Send): Promise<unknown> =>
  evaluate(send, `document.readyState === 'loading'`).catch(error => !(error instanceof NoAnswer))

export const cdpExecuteScript = (
  address: string,
  expression: string,
  signal?: AbortSignal,
): Promise<unknown> => withTab(address, send => evaluate(send, expression), signal)

export async function cdpClickSelector(address: string, selector: string): Promise<void> {
  const script = `(() => {
    const selector = ${JSON.stringify(selector)}
    const element = document.querySelector(selector)
    if (!element) throw new Error('Selector not found: ' + selector)
    element.scrollIntoView({ block: 'center' })
    // A click from a script leaves the focus where it is, and what is typed next would be lost.
    element.focus?.({ preventScroll: true })
    element.click()
  })()`
  try {
    await cdpExecuteScript(address, script)
  } catch (error) {
    // The page answers nothing as long as it shows a message of its own.
    if (!(error instanceof NoAnswer)) throw error
    throw new ExplainedError(
      'The page didn’t answer, but the click may have been carried out. Look whether the page shows a message.',
      undefined,
      { cause: error },
    )
  }
}

/** Whether a field has the focus. Keys typed elsewhere would be lost, and the browser wouldn't say so. */
const HAS_FIELD = `(() => {
  let focused = document.activeElement
  while (focused?.shadowRoot?.activeElement || focused?.contentDocument?.activeElement)
    focused = (focused.shadowRoot ?? focused.contentDocument).activeElement
  if (!focused) return false
  if (focused.isContentEditable || focused.tagName === 'IFRAME') return true
  const isField = focused.matches('textarea, input:not([type=button], [type=checkbox], [type=radio], [type=submit], [type=reset], [type=file], [type=image], [type=range], [type=color])')
  return isField && !focused.readOnly && !focused.disabled
})()`

/** Types into the field that has the focus. */
export const cdpTypeText = (address: string, text: string, signal?: AbortSignal): Promise<void> =>
  withTab(
    address,
    async send => {
      if (!(await evaluate(send, HAS_FIELD))) {
        throw new ExplainedError(
          'No field of the page has the focus, so nothing was typed. Click into one first.',
        )
      }
      for (const character of text.replace(/\r?\n/g, '\r')) {
        await send('Input.dispatchKeyEvent', { type: 'char', text: character })
      }
    },
    signal,
  )

export interface QueriedElement {
  readonly selector: string
  readonly text: string
  readonly tagName: string
  readonly role: string
  /** Null if the element takes no room on the page. */
  readonly bounds: ScreenRect | null
}

export async function cdpQuerySelector(
  address: string,
  selector: string,
  limit = 20,
): Promise<QueriedElement[]> {
  const script = `(() => {
    const selector = ${JSON.stringify(selector)}
    return [...document.querySelectorAll(selector)].slice(0, ${Math.trunc(limit)}).map(element => {
      const { x, y, width, height } = element.getBoundingClientRect()
      const tagName = element.tagName.toLowerCase()
      return {
        selector,
        text: (element.textContent ?? '').trim().slice(0, 200),
        tagName,
        role: element.getAttribute('role') || tagName,
        bounds: width === 0 && height === 0 ? null : {
          x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height),
        },
      }
    })
  })()`
  return ((await cdpExecuteScript(address, script)) ?? []) as QueriedElement[]
}

/** A picture of the page, as PNG in base64. */
export const cdpScreenshot = (address: string): Promise<string> =>
  withTab(address, async send => {
    const { data } = await send<{ data?: string }>('Page.captureScreenshot', { format: 'png' })
    if (!data) throw new ExplainedError('CDP screenshot: no data returned')
    return data
  })
