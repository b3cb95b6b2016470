import { EventEmitter } from 'node:events'
import type { Session as ElectronSession, ProxyConfig, Rectangle } from 'electron'
import { type Browser, userAgent } from './browser/start.ts'
import { hasPerson } from './person.ts'
import { requireReady } from './ready.ts'
import { type HeadersListener, rewriteHeaders } from './requests.ts'
import { enterSecondBrowser, leaveSecondBrowser } from './runtime.ts'
import { resolveProxy } from './system-proxy.ts'
import { openUnnoticed, type Page } from './window/page.ts'
import type { WebContents } from './window/web-contents.ts'

type RequestHandler = Parameters<ElectronSession['setPermissionRequestHandler']>[0]
let handler: RequestHandler = null

type Served = Pick<
  ElectronSession,
  | 'setProxy'
  | 'closeAllConnections'
  | 'clearData'
  | 'getUserAgent'
  | 'setUserAgent'
  | 'setPermissionRequestHandler'
  | 'setPermissionCheckHandler'
>

interface Context {
  readonly browser: Browser
  readonly browserContextId: string
}

/**
 * A session for windows that are never shown. Its pages run in a second browser without a display. They get no
 * permissions, whatever the handlers say.
 */
export class OtherSession extends EventEmitter implements Served {
  #proxy: ProxyConfig = {}
  #userAgent = userAgent
  #context: Promise<Context> | undefined

  async setProxy(config: ProxyConfig): Promise<void> {
    await this.clearData()
    this.#proxy = config
  }

  /** Nothing has to be done: the connections end when the proxy is set. */
  async closeAllConnections(): Promise<void> {}

  async clearData(): Promise<void> {
    const opened = this.#context
    if (!opened) return
    this.#context = undefined
    await opened
      .then(({ browser, browserContextId }) =>
        browser.browser.send('Target.disposeBrowserContext', { browserContextId }),
      )
      .catch(() => {})
    leaveSecondBrowser()
  }

  getUserAgent = (): string => this.#userAgent
  setUserAgent(next: string): void {
    this.#userAgent = next
  }

  setPermissionRequestHandler(): void {}
  setPermissionCheckHandler(): void {}

  #headersListener: HeadersListener | undefined
  readonly webRequest = {
    onHeadersReceived: (listener: HeadersListener): void => {
      this.#headersListener = listener
    },
  }

  async openPage(bounds: Rectangle): Promise<Page> {
    this.#context ??= this.#openContext()
    const { browser, browserContextId } = await this.#context
    const page = await openUnnoticed(browser, browserContextId, bounds)
    void page.session.send('Emulation.setUserAgentOverride', { userAgent: this.#userAgent })
    // These browsers show no dialogs, so their users don't have to wait for a whole page. Tests see what was asked for.
    if (this.#headersListener && hasPerson()) rewriteHeaders(page.session, this.#headersListener)
    return page
  }

  async #openContext(): Promise<Context> {
    const { proxyRules: proxyServer, proxyBypassRules: proxyBypassList } = this.#proxy
    const browser = await enterSecondBrowser()
    const send = browser.browser.send
    const context = { proxyServer, proxyBypassList, disposeOnDetach: true }
    const { browserContextId } = await send('Target.createBrowserContext', context)
    void send('Browser.grantPermissions', { permissions: [], browserContextId })
    void send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId })
    return { browser, browserContextId }
  }
}

const others = new Map<string, OtherSession>()

const TOO_EARLY = 'Session can only be received when app is ready'

const own = {
  resolveProxy,
  setPermissionRequestHandler(next: RequestHandler): void {
    handler = next
  },
  /** This has no effect, since the browser itself decides what pages learn of a permission without asking. */
  setPermissionCheckHandler(): void {},
}

export const session = {
  get defaultSession() {
    requireReady(TOO_EARLY)
    return own
  },
  fromPartition(name: string): OtherSession {
    requireReady(TOO_EARLY)
    const known = others.get(name) ?? new OtherSession()
    others.set(name, known)
    return known
  },
}

/** Whether the application lets a page use microphone or camera. Without a handler, everything is allowed. */
export function mayUseMedia(contents: WebContents, mediaTypes: ('audio' | 'video')[]): Promise<boolean> {
  const asked = handler
  if (!asked) return Promise.resolve(true)
  const url = contents.getURL()
  const details = {
    isMainFrame: true,
    requestingUrl: url,
    securityOrigin: new URL('/', url).href,
    mediaTypes,
  }
  return new Promise(resolve => asked(contents as never, 'media', resolve, details))
}
