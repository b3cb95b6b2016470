import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { fileURLToPath } from 'node:url'
import type { WebContents as ElectronWebContents, WebFrameMain, WebPreferences } from 'electron'
import { headless } from '../browser/start.ts'
import { endObject } from '../ended.ts'
import { allows, createEvent } from '../event.ts'
import { receive } from '../ipc-main.ts'
import { pictureFrom } from '../native-image.ts'
import { fromPageAddress, isBlank, toPageAddress } from '../pages.ts'
import { guardNavigation } from '../requests.ts'
import { reportConsole } from './console.ts'
import { decideMedia } from './media.ts'
import type { Page } from './page.ts'
import { answerPageDialogs, dismissPageDialogs } from './page-dialogs.ts'
import { type Document, installPreload, type PageMessage, readPreload } from './preload.ts'
import { watchResponses } from './responses.ts'

type Served = Pick<
  ElectronWebContents,
  | 'id'
  | 'send'
  | 'isDestroyed'
  | 'getURL'
  | 'loadURL'
  | 'setWindowOpenHandler'
  | 'executeJavaScript'
  | 'reload'
  | 'isLoadingMainFrame'
  | 'stop'
  | 'setAudioMuted'
  | 'setWebRTCIPHandlingPolicy'
  | 'isCrashed'
  | 'setZoomLevel'
  | 'getZoomFactor'
  | 'toggleDevTools'
>
type OpenHandler = Parameters<ElectronWebContents['setWindowOpenHandler']>[0]

/** The page's half has the types of a browser, so it can't be imported here, and is loaded by name. */
const load = createRequire(import.meta.url)

const all = new Map<string, WebContents>()
let last = 0

guardNavigation(({ frameId, url }) => all.get(frameId)?.mayNavigate(url) ?? true)

export class WebContents extends EventEmitter implements Served {
  readonly id = ++last
  readonly mainFrame: Pick<WebFrameMain, 'parent'> = { parent: null }
  #page: Promise<Page>
  #document: Document | undefined
  #openHandler: OpenHandler | undefined
  #url = ''
  #title = ''
  #asked: string | undefined
  #loader: string | undefined
  #loading = false
  #crashed = false
  #destroyed = false
  #zoomFactor = 1
  #isNavigating = false

  constructor(page: Promise<Page>, preferences: WebPreferences) {
    super()
    this.#page = page.then(opened => this.#attach(opened, preferences))
    this.#page.catch(() => {})
  }

  async #attach(
    page: Page,
    { preload, additionalArguments = [], session: other, disableDialogs }: WebPreferences,
  ): Promise<Page> {
    const { session, targetId } = page
    all.set(targetId, this)
    const enabled = session.send('Page.enable')
    void session.send('Page.setLifecycleEventsEnabled', { enabled: true })
    void session.send('Runtime.enable')
    void session.send('Log.enable')
    if (disableDialogs) dismissPageDialogs(session)
    else answerPageDialogs(session, () => this.#isLeaving() || allows(this, 'page-leave'))
    watchResponses(session, name => this.emit(name))
    reportConsole(session, message =>
      this.emit('console-message', createEvent({ ...message, frame: this.mainFrame })),
    )
    session.on('Page.lifecycleEvent', ({ loaderId, name }) => {
      if (loaderId !== this.#loader) return
      if (name === 'DOMContentLoaded') this.emit('dom-ready', createEvent())
      if (name === 'load') this.#finish()
      if (name === 'firstPaint') this.emit('painted')
    })
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === targetId && !/sameDocument/i.test(navigationType)) this.#isNavigating = true
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== targetId || !this.#isNavigating) return
      this.#isNavigating = false
      this.#stopped()
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      const isFirst = frame.url === 'about:blank' && this.#asked !== frame.url
      if (frame.id !== targetId || isFirst || isBlank(frame.url)) return
      this.#url = fromPageAddress(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''))
      this.#loader = frame.loaderId
      this.#asked = undefined
      this.emit('did-navigate', createEvent(), this.#url)
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== targetId) return
      this.#url = fromPageAddress(url)
      this.emit('did-navigate-in-page', createEvent(), this.#url, true)
    })
    session.on('Page.windowOpen', ({ url, windowName, windowFeatures }) => {
      this.#open(fromPageAddress(url), windowName, windowFeatures.join(','))
    })
    session.on('Inspector.targetCrashed', () => {
      this.#document = undefined
      this.#crashed = true
      this.emit('render-process-gone', createEvent(), { reason: 'crashed', exitCode: 1 })
    })
    // Windows of another session get nothing that belongs to the application.
    if (other) {
      await enabled
      return page
    }
    // The preload has to be installed before the page loads anything else, or it would be missing there.
    const source = preload === undefined ? undefined : readPreload(preload)
    await installPreload(session, source, additionalArguments, (document, message) =>
      preload ? this.#hear(document, message) : this.#hearStranger(document, message),
    )
    return page
  }

  /** Whether another page is about to take this one's place, or the application is closing it. */
  #isLeaving = (): boolean => this.#destroyed || this.#asked !== undefined || this.#isNavigating

  #rename(title: string): void {
    if (title === this.#title) return
    this.#title = title
    this.emit('page-title-updated', createEvent(), title, true)
    this.emit('page-title', title)
  }

  #finish(): void {
    this.#loading = false
    this.emit('did-finish-load', createEvent())
  }

  #stopped(): void {
    this.#loading = false
    this.emit('did-stop-loading', createEvent())
  }

  /**
   * Handles a message of a page without a preload. It can come from anywhere, so it may not send anything to the
   * application.
   */
  #hearStranger(document: Document, message: PageMessage): void {
    if (!['hello', 'send', 'invoke'].includes(message[0])) this.#hear(document, message)
  }

  #hear(document: Document, message: PageMessage): void {
    if (this.#destroyed) return
    switch (message[0]) {
      case 'hello':
        this.#document = document
        break
      case 'close':
        this.emit('page-close')
        break
      case 'open':
        this.#open(fromPageAddress(message[1]), message[2], message[3])
        break
      case 'title':
        this.#rename(message[1])
        break
      case 'key':
        // Electron would ask before the page gets the key. This is too late to prevent it.
        this.emit('before-input-event', createEvent(), message[1])
        break
      case 'moved':
        this.emit('page-moved', message[1])
        break
      case 'permission':
        void this.#page
          .then(page => decideMedia(page, this, message[2][0]))
          .finally(() => document.post('answer', message[3], {}))
        break
      default:
        receive(this, document, message)
    }
  }

  #open(url: string, frameName: string, features: string): void {
    const answer = this.#openHandler?.({
      url,
      frameName,
      features,
      disposition: features ? 'new-window' : 'foreground-tab',
      referrer: { url: '', policy: 'strict-origin-when-cross-origin' },
    })
    if (answer?.action !== 'deny') this.emit('open-window', url, answer?.overrideBrowserWindowOptions)
  }

  /** Whether a page may go to an address by a script or a link. Loads by the application itself are always allowed. */
  mayNavigate(address: string): boolean {
    const url = fromPageAddress(address)
    if (this.#asked === url || isBlank(address)) return true
    const event = createEvent({ url, isSameDocument: false, isMainFrame: true, frame: this.mainFrame })
    this.emit('will-navigate', event, url, false, true)
    return !event.defaultPrevented
  }

  async loadURL(url: string): Promise<void> {
    const isFirst = this.#url === ''
    this.#url = url
    this.#loading = true
    this.#crashed = false
    const { session } = await this.#page
    if (url.startsWith('file:') && !existsSync(fileURLToPath(url))) this.#fail(url, 'ERR_FILE_NOT_FOUND', -6)
    const loaded = new Promise<void>(resolve => this.once('did-finish-load', () => resolve()))
    this.#asked = withoutHash(url)
    const { errorText } = await session.send('Page.navigate', { url: toPageAddress(url) })
    // The number tells listeners whether the load has failed or was given up.
    if (errorText) this.#fail(url, errorText.replace('net::', ''), errorText === 'net::ERR_ABORTED' ? -3 : -2)
    await loaded
    // Without this, "back" would lead to the empty page with which the window was opened.
    if (isFirst) void session.send('Page.resetNavigationHistory')
  }

  #fail(url: string, description: string, code: number): never {
    this.#loading = false
    this.emit('did-fail-load', createEvent(), code, description, url, true)
    throw Object.assign(new Error(`${description} (${code}) loading '${url}'`), {
      errno: code,
      code: description,
      url,
    })
  }

  send(channel: string, ...args: unknown[]): void {
    if (typeof channel !== 'string') throw new TypeError('Missing required channel argument')
    try {
      // If nobody can receive the message yet, it is still checked that it could be sent.
      if (this.#document) this.#document.post('emit', channel, args)
      else structuredClone(args)
    } catch (error) {
      console.error('Error sending from webFrameMain: ', error)
    }
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    if (this.#url === '' || this.#loading)
      await new Promise(resolve => this.once('did-stop-loading', resolve))
    const { session } = await this.#page
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: code,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    })
    if (!exceptionDetails) return result.value
    if (exceptionDetails.text.includes('in promise')) {
      throw new Error(exceptionDetails.exception?.description?.split('\n')[0] ?? exceptionDetails.text)
    }
    throw new Error(
      'Script failed to execute, this normally means an error was thrown. Check the renderer console for the error.',
    )
  }

  async capturePage(clip?: Electron.Rectangle): Promise<ReturnType<typeof pictureFrom>> {
    const { session } = await this.#page
    const { data } = await session.send('Page.captureScreenshot', clip && { clip: { ...clip, scale: 1 } })
    return pictureFrom(Buffer.from(data, 'base64'))
  }

  stop(): void {
    this.#page.then(({ session }) => session.send('Page.stopLoading')).catch(() => {})
  }

  reload(): void {
    this.#asked = withoutHash(this.#url)
    this.#loading = true
    this.#crashed = false
    this.#page.then(({ session }) => session.send('Page.reload')).catch(() => {})
  }

  /** Keeps keys and clicks from the page, even after a reload. The function that this returns ends that. */
  holdInput(): () => void {
    const run = (name: 'drawVeil' | 'liftVeil') => {
      const expression = `(${load('../page/veil.ts')[name]})()`
      this.#page.then(({ session }) => session.send('Runtime.evaluate', { expression })).catch(() => {})
    }
    const draw = () => run('drawVeil')
    draw()
    this.on('dom-ready', draw)
    return () => {
      this.off('dom-ready', draw)
      run('liftVeil')
    }
  }

  /**
   * These have no effect. The second browser, for which they are meant, is silent and only connects through its proxy.
   */
  setAudioMuted(_muted: boolean): void {}
  setWebRTCIPHandlingPolicy(_policy: string): void {}

  /**
   * Sets the text size, if there is no display. Otherwise the browser does that itself with the same keys, and
   * remembers it.
   */
  setZoomLevel(level: number): void {
    if (!headless) return
    this.#zoomFactor = 1.2 ** level
    this.emit('page-zoomed')
  }

  getZoomFactor = (): number => this.#zoomFactor

  /** This has no effect, since the browser has its own keys for that. */
  toggleDevTools(): void {}

  setWindowOpenHandler(handler: OpenHandler): void {
    this.#openHandler = handler
  }

  getURL = (): string => this.#url
  isLoadingMainFrame = (): boolean => this.#isNavigating
  isCrashed = (): boolean => this.#crashed
  isDestroyed = (): boolean => this.#destroyed

  destroy(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#document = undefined
    this.#page.then(({ targetId }) => all.delete(targetId)).catch(() => {})
    endObject(this, WebContents)
    this.emit('destroyed')
  }
}

const withoutHash = (url: string): string => url.replace(/#.*/, '')
