import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { BrowserWindow, type Session, session, type WebContents } from 'electron'
import { messageOf } from '../../../frame/errors/index.ts'
import { refuseReason } from './guard.ts'
import { openProxy } from './proxy.ts'
import { SHELL_TEXT_FLOOR } from './readable.ts'

const RENDER_TIMEOUT_MS = 20_000
/** After this time the page is read as it is, even if something on it never ends. */
const LOAD_TIMEOUT_MS = RENDER_TIMEOUT_MS - 1000
const SETTLE_QUIET_MS = 800
/** How often a page with hardly any text is looked at again. Whoever has many short pages read waits for each. */
const MORE_LOOKS = 3
/** The most that is taken from a page, which is far more than a model gets of it. */
const MOST_TEXT = 100_000
const MOST_HTML = 1_000_000

const POLICY = 'Content-Security-Policy'
/** Without this, a page could open the print dialog, during which macOS stops all our windows. */
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-forms'

export type RenderOutcome =
  | {
      readonly ok: true
      readonly title?: string
      readonly text: string
      /** The page's source, as its scripts have left it. */
      readonly html?: string
      readonly finalUrl?: string
    }
  | {
      readonly ok: false
      readonly code: 'BOT_CHALLENGE' | 'RENDER_FAILED' | 'RENDER_TIMEOUT'
      readonly error: string
    }

export interface RenderOptions {
  /** Why the page may not end up at an address, or null. */
  readonly validate?: (url: string) => Promise<string | null>
  readonly signal?: AbortSignal
}

export type RenderPage = (url: string, options: RenderOptions) => Promise<RenderOutcome>

const failed = (error: string): RenderOutcome => ({ ok: false, code: 'RENDER_FAILED', error })
const TIMED_OUT: RenderOutcome = {
  ok: false,
  code: 'RENDER_TIMEOUT',
  error: `render timed out after ${RENDER_TIMEOUT_MS}ms`,
}

/** The sessions in which pages are rendered. There are only these, since Electron keeps each one for good. */
const freeSlots = [0, 1]
const waiting: ((slot: number) => void)[] = []

function acquireSlot(): Promise<number> {
  const slot = freeSlots.pop()
  return slot === undefined ? new Promise(resolve => waiting.push(resolve)) : Promise.resolve(slot)
}

function releaseSlot(slot: number): void {
  const next = waiting.shift()
  if (next) next(slot)
  else freeSlots.push(slot)
}

/** Opens a page in a hidden window, and reads what its scripts have made of it. */
export const renderPage: RenderPage = async (url, { validate = refuseReason, signal }) => {
  const slot = await acquireSlot()
  const end = new AbortController()
  const stop = AbortSignal.any(signal ? [signal, end.signal] : [end.signal])
  try {
    const proxy = await openProxy()
    const own = session.fromPartition(`render-${slot}`)
    try {
      await prepare(own, proxy.address)
      return await renderIn(own, url, validate, stop)
    } finally {
      proxy.close()
      await own.clearData().catch(error => console.warn('[Web:read] a page left something behind:', error))
    }
  } catch (error) {
    return failed(messageOf(error))
  } finally {
    end.abort()
    releaseSlot(slot)
  }
}

/** Sets up the session of a rendered page: sites see a plain browser, and nothing but the page gets through. */
async function prepare(own: Session, proxy: string): Promise<void> {
  await own.setProxy({ proxyRules: proxy, proxyBypassRules: '<-loopback>' })
  await own.closeAllConnections()
  own.setUserAgent(own.getUserAgent().replace(/ (duvevov|electron)\/\S+/gi, ''))
  own.setPermissionRequestHandler((_contents, _permission, answer) => answer(false))
  own.setPermissionCheckHandler(() => false)
  own.webRequest.onHeadersReceived(({ responseHeaders = {} }, answer) => {
    const policies = [...(responseHeaders[POLICY] ?? []), SANDBOX]
    answer({ responseHeaders: { ...responseHeaders, [POLICY]: policies } })
  })
  if (own.listenerCount('will-download') === 0) own.on('will-download', event => event.preventDefault())
}

async function renderIn(
  own: Session,
  url: string,
  validate: NonNullable<RenderOptions['validate']>,
  signal: AbortSignal,
): Promise<RenderOutcome> {
  signal.throwIfAborted()
  const window = new BrowserWindow({
    show: false,
    webPreferences: {
      session: own,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      disableDialogs: true,
    },
  })
  // A page may ask to stay open, which would keep the application from ending.
  window.on('close', () => window.destroy())
  const contents = window.webContents
  contents.setAudioMuted(true)
  contents.setWebRTCIPHandlingPolicy('disable_non_proxied_udp')
  contents.setWindowOpenHandler(() => ({ action: 'deny' }))
  contents.on('will-navigate', event => {
    if (!/^https?:/i.test(event.url)) event.preventDefault()
  })
  contents.on('select-client-certificate', (event, _url, _certificates, answer) => {
    event.preventDefault()
    ;(answer as () => void)()
  })
  try {
    const late = pause(RENDER_TIMEOUT_MS, TIMED_OUT, { signal })
    return await Promise.race([read(contents, url, validate, signal), late])
  } finally {
    if (!window.isDestroyed()) window.destroy()
  }
}

async function read(
  contents: WebContents,
  url: string,
  validate: NonNullable<RenderOptions['validate']>,
  signal: AbortSignal,
): Promise<RenderOutcome> {
  const late = pause(LOAD_TIMEOUT_MS, 'late' as const, { signal })
  const ending = await Promise.race([load(contents, url, signal), late])
  if (ending === 'late') contents.stop()

  const landed = contents.getURL()
  const finalUrl = landed && landed !== new URL(url).href ? landed : undefined
  const refusal = finalUrl && (await validate(finalUrl))
  if (refusal) return failed(`navigation landed on a refused address — ${refusal}`)
  if (ending instanceof Error) return failed(codeOf(ending))

  const [title, text, html]: [string, string, string] = await contents
    .executeJavaScript(
      `[[document.title, ${MOST_TEXT}], [document.body?.innerText ?? '', ${MOST_TEXT}],
        [document.documentElement.outerHTML, ${MOST_HTML}]].map(([text, most]) => String(text).slice(0, most))`,
    )
    // The page's scripts can throw errors with any text, so that isn't told.
    .catch(() => [])
  if (text === undefined) return failed('the page can’t be read')
  if (detectBotChallenge({ title, text })) {
    return { ok: false, code: 'BOT_CHALLENGE', error: 'site actively challenges automated access' }
  }
  if (text.trim()) return { ok: true, text, html, ...(title && { title }), ...(finalUrl && { finalUrl }) }
  return ending === 'late' ? TIMED_OUT : failed('rendered page produced no readable text')
}

/** The code of an error. The rest of its message is the page's address, which isn't told. */
const codeOf = (error: Error): string =>
  /\bERR_[A-Z_]+/.exec(`${(error as NodeJS.ErrnoException).code} ${error.message}`)?.[0] ??
  'the page didn’t load'

/** Resolves once the page stands still, wherever its scripts have led by then, or with what has gone wrong. */
async function load(contents: WebContents, url: string, signal: AbortSignal): Promise<Error | undefined> {
  try {
    await contents.loadURL(url)
  } catch (error) {
    // The load ended because the page has begun another one, or a download.
    if ((error as NodeJS.ErrnoException).code !== 'ERR_ABORTED') return error as Error
  }
  let looks = 0
  do {
    if (contents.isLoadingMainFrame()) await once(contents, 'did-stop-loading', { signal })
    await pause(SETTLE_QUIET_MS, undefined, { signal })
  } while (contents.isLoadingMainFrame() || (looks++ < MORE_LOOKS && (await isUnwritten(contents))))
  return undefined
}

/** Whether a page still says so little that its text may only be on its way. */
const isUnwritten = (contents: WebContents): Promise<boolean> =>
  contents
    .executeJavaScript(`(document.body?.innerText ?? '').trim().length < ${SHELL_TEXT_FLOOR}`)
    .catch(() => false)

const CHALLENGE_TEXT_CEILING = 600
const CHALLENGE_MARKERS = [
  /attention required!\s*\|\s*cloudflare/i,
  /checking your browser/i,
  /verify(ing)?( that)? you are( a)? human/i,
  /complete the (security check|captcha|action below)/i,
  /ddos-guard/i,
  /are you a robot/i,
  /enable javascript and cookies to continue/i,
]

/** Whether a page is only a check that its reader is no robot. An article about such checks would be longer. */
export const detectBotChallenge = ({ title = '', text }: { title?: string; text: string }): boolean =>
  text.length <= CHALLENGE_TEXT_CEILING && CHALLENGE_MARKERS.some(marker => marker.test(`${title}\n${text}`))
