import { EventEmitter } from 'node:events'
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type {
  BrowserWindowConstructorOptions,
  BrowserWindow as ElectronWindow,
  LoadFileOptions,
  Rectangle,
} from 'electron'
import { headless } from '../browser/start.ts'
import { endObject } from '../ended.ts'
import { allows, createEvent } from '../event.ts'
import { platform } from '../host.ts'
import { requireReady } from '../ready.ts'
import { openBrowser } from '../runtime.ts'
import type { OtherSession } from '../session.ts'
import {
  comeBack,
  firstPaint,
  fleet,
  getFocused,
  isAppHidden,
  moveFocus,
  otherInFront,
  windows,
} from './fleet.ts'
import {
  closePage,
  openPage,
  openUnseen,
  type Page,
  placePage,
  raisePage,
  readWindow,
  setWindowState,
} from './page.ts'
import { screenArea } from './screen.ts'
import { whenClosed } from './targets.ts'
import { WebContents } from './web-contents.ts'

type Served = Pick<
  ElectronWindow,
  | 'id'
  | 'loadFile'
  | 'loadURL'
  | 'show'
  | 'showInactive'
  | 'hide'
  | 'isVisible'
  | 'close'
  | 'destroy'
  | 'isDestroyed'
  | 'focus'
  | 'blur'
  | 'isFocused'
  | 'minimize'
  | 'restore'
  | 'isMinimized'
  | 'maximize'
  | 'unmaximize'
  | 'isMaximized'
  | 'getBounds'
  | 'getNormalBounds'
  | 'setBounds'
  | 'setOpacity'
  | 'getOpacity'
  | 'setMovable'
  | 'isFocusable'
  | 'setShape'
  | 'setIgnoreMouseEvents'
  | 'setContentProtection'
  | 'isContentProtected'
  | 'setAlwaysOnTop'
  | 'setVisibleOnAllWorkspaces'
  | 'getMediaSourceId'
  | 'getTitle'
>

let last = 0

/** On Windows, all lower ones lie behind an application that fills the screen. */
const HIGHEST_LEVELS: readonly (string | undefined)[] = ['pop-up-menu', 'screen-saver']

/**
 * A window in a browser. Its state is kept here and the browser follows it, since without a display it knows neither
 * the focus nor minimised windows.
 */
export class BrowserWindow extends EventEmitter implements Served {
  readonly id = ++last
  readonly webContents: WebContents
  #options: BrowserWindowConstructorOptions
  #page: Promise<Page>
  #bounds: Rectangle
  #beforeMaximized: Rectangle | undefined
  #title: string
  /**
   * Whether the window isn't shown at all. A browser has no transparent windows. One that is transparent and has no
   * shadow is only a drawing, so its page runs without a window; with a shadow, it is shown like any other. Where a test
   * has chosen another system, it counts as shown.
   */
  readonly #isUnseen: boolean
  #opacity: number
  #isProtected = false
  #takesClicks = true
  /** The level at which the window floats above others. */
  #level: string | undefined
  #isOnAllSpaces = false
  /** Whether the window was put in front of another application without taking the keys from that. */
  #isLifted = false
  #visible = false
  #minimized = false
  #destroyed = false
  #askedToClose = false

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super()
    requireReady('Cannot create BrowserWindow before app is ready')
    this.#options = options
    this.#title = options.title ?? ''
    const isDrawing = options.transparent === true && options.hasShadow === false
    this.#isUnseen = isDrawing && process.platform === platform
    this.#opacity = options.opacity ?? 1
    this.#bounds = startingBounds(options)
    const other = options.webPreferences?.session as unknown as OtherSession | undefined
    this.#page = other
      ? other.openPage(this.#bounds)
      : openBrowser().then(browser =>
          isDrawing
            ? openUnseen(browser, this.#bounds)
            : openPage(browser, this.#bounds, options, options.backgroundColor ?? '#FFF'),
        )
    this.#page
      .then(({ targetId }) => whenClosed(targetId, () => this.#taken()))
      .catch(error => this.#failed(error))
    this.webContents = new WebContents(this.#page, options.webPreferences ?? {})
    this.webContents.on('page-close', () => {
      if (!this.#destroyed) this.close()
    })
    this.webContents.on('page-leave', event => {
      this.#askedToClose = true
      if (!allows(this, 'close')) event.preventDefault()
    })
    this.webContents.on('page-moved', by => this.#follow(by).catch(() => {}))
    this.webContents.on('page-zoomed', () => this.#place(this.#bounds))
    this.webContents.on('page-title', (title: string) => {
      if (allows(this, 'page-title-updated', title, true)) this.#title = title
    })
    // A display doesn't draw hidden windows, so this one is open by now, even if the application shows it later.
    this.webContents.once(isDrawing ? 'did-finish-load' : 'painted', () => {
      firstPaint.resolve()
      this.emit('ready-to-show')
    })
    for (const name of ['unresponsive', 'responsive']) this.webContents.on(name, () => this.emit(name))
    this.webContents.on('render-process-gone', (_event, details) =>
      fleet.emit('gone', this.webContents, details),
    )
    this.webContents.on('open-window', (url: string, overrides?: BrowserWindowConstructorOptions) => {
      void new BrowserWindow(overrides).loadURL(url).catch(() => {})
    })
    windows.set(this.id, this)
    fleet.emit('created', this)
    if (options.parent) this.#standBefore(options.parent as unknown as BrowserWindow, options.modal)
    if (options.show !== false) this.show()
  }

  /** Keeps the window in front of another one, with which it closes. If it is modal, that one takes no input meanwhile. */
  #standBefore(parent: BrowserWindow, isModal = false): void {
    const release = isModal ? parent.webContents.holdInput() : () => {}
    const raise = () => {
      // Its window is there before it is shown, and would stay behind.
      if (!this.#visible) this.#tell(raisePage)
      return this.#minimized ? this.restore() : this.focus()
    }
    const close = () => this.destroy()
    parent.on('focus', raise)
    parent.once('closed', close)
    this.once('closed', () => {
      parent.off('focus', raise)
      parent.off('closed', close)
      if (!parent.isDestroyed()) release()
    })
  }

  /** The newest come first. Electron promises no order. */
  static getAllWindows = (): BrowserWindow[] => [...windows.values()].reverse()
  static getFocusedWindow = getFocused
  static fromWebContents = (contents: { readonly id: number }): BrowserWindow | null =>
    BrowserWindow.getAllWindows().find(window => window.webContents.id === contents.id) ?? null

  loadURL = (url: string): Promise<void> => this.webContents.loadURL(url)

  loadFile(path: string, { hash = '' }: LoadFileOptions = {}): Promise<void> {
    const url = pathToFileURL(resolve(path))
    url.hash = hash
    return this.loadURL(url.href)
  }

  show(): void {
    comeBack()
    this.#appear()
    this.focus()
  }

  showInactive(): void {
    const { parent, modal } = this.#options
    if (parent && modal) return
    this.#appear()
    if (process.platform === 'darwin') this.#isLifted = true
  }

  #appear(): void {
    if (this.#visible || this.#isUnseen) return
    this.#visible = true
    this.#tell(page => setWindowState(page, 'normal'))
    this.emit('show')
  }

  hide(): void {
    if (!this.#visible) return
    this.#visible = false
    this.#tell(page => setWindowState(page, 'minimized'))
    this.blur()
    this.emit('hide')
  }

  focus(): void {
    if (!this.isVisible() || !this.isFocusable()) return
    // Elsewhere, the system keeps the person in the other application.
    if (otherInFront() && process.platform !== 'linux') return
    this.#tell(raisePage)
    moveFocus(this)
  }

  blur(): void {
    if (this.isFocused()) moveFocus(undefined)
  }

  minimize(): void {
    if (this.#minimized) return
    this.#minimized = true
    this.#tell(page => setWindowState(page, 'minimized'))
    this.blur()
    this.emit('minimize')
  }

  restore(): void {
    if (!this.#minimized) return
    this.#minimized = false
    this.#tell(page => setWindowState(page, 'normal'))
    this.emit('restore')
    this.focus()
  }

  maximize(): void {
    if (this.#beforeMaximized) return
    this.#beforeMaximized = this.#bounds
    if (headless) this.#place(screenArea)
    else this.#tell(page => setWindowState(page, 'maximized'))
    if (!this.#visible) this.show()
    this.emit('maximize')
  }

  unmaximize(): void {
    if (!this.#beforeMaximized) return
    this.#tell(page => setWindowState(page, 'normal'))
    this.#place(this.#beforeMaximized)
    this.#beforeMaximized = undefined
    this.emit('unmaximize')
  }

  isVisible = (): boolean => this.#visible && !this.#minimized && !isAppHidden()
  isFocused = (): boolean => getFocused() === this
  isMinimized = (): boolean => this.#minimized
  isMaximized = (): boolean => this.#beforeMaximized !== undefined
  isDestroyed = (): boolean => this.#destroyed

  getBounds = (): Rectangle => ({ ...this.#bounds })

  getNormalBounds = (): Rectangle => ({ ...(this.#beforeMaximized ?? this.#bounds) })

  setBounds(bounds: Partial<Rectangle>): void {
    const { minWidth = 0, minHeight = 0 } = this.#options
    const { x, y, width, height } = { ...this.#bounds, ...bounds }
    this.#place({
      x: Math.round(x),
      y: Math.round(y),
      width: Math.max(Math.round(width), minWidth),
      height: Math.max(Math.round(height), minHeight),
    })
  }

  #place(next: Rectangle): void {
    this.#moved(next)
    this.#tell(page => placePage(page, this.#bounds, this.webContents.getZoomFactor()))
  }

  #moved({ x, y, width, height }: Rectangle): void {
    const before = this.#bounds
    this.#bounds = { x, y, width, height }
    if (x !== before.x || y !== before.y) this.emit('move')
    if (width !== before.width || height !== before.height) this.emit('resize')
  }

  #tell(command: (page: Page) => void): void {
    this.#page.then(command, () => {})
  }

  /** Takes over what the person has done to the window. */
  async #follow(by: 'focus' | 'blur' | 'resize'): Promise<void> {
    if (by === 'focus' && this.isFocusable()) moveFocus(this)
    if (by === 'blur') this.blur()
    const { state, ...bounds } = await readWindow(await this.#page)
    const wasMinimized = this.#minimized
    const wasMaximized = this.isMaximized()
    this.#minimized = this.#visible && state === 'minimized'
    if (this.#minimized !== wasMinimized) this.emit(wasMinimized ? 'restore' : 'minimize')
    if (state === 'minimized') return
    if (state === 'maximized') this.#beforeMaximized ??= this.#bounds
    else this.#beforeMaximized = undefined
    this.#moved(bounds)
    if (this.isMaximized() !== wasMaximized) this.emit(wasMaximized ? 'unmaximize' : 'maximize')
  }

  getOpacity = (): number => this.#opacity

  setOpacity(opacity: number): void {
    this.#opacity = Math.min(1, Math.max(0, opacity))
  }

  getMediaSourceId = (): string => `window:${this.id}:0`

  isFocusable = (): boolean => this.#options.focusable ?? true

  // These only matter for windows that float above others, and a browser has none.
  setMovable(): void {}
  setShape(): void {}

  setIgnoreMouseEvents(areIgnored: boolean): void {
    this.#takesClicks = !areIgnored
  }
  /** Electron has no such function. */
  takesClicks = (): boolean => this.#takesClicks

  setContentProtection(isProtected: boolean): void {
    this.#isProtected = isProtected
  }
  isContentProtected = (): boolean => this.#isProtected

  setAlwaysOnTop(isOnTop: boolean, level = 'floating'): void {
    this.#level = isOnTop ? level : undefined
    if (isOnTop) this.#isLifted = true
  }

  setVisibleOnAllWorkspaces(_isOnAll: boolean, { visibleOnFullScreen = false } = {}): void {
    this.#isOnAllSpaces = visibleOnFullScreen
  }

  /** Called when another application comes to the front. */
  fallBehind(): void {
    this.#isLifted = false
  }

  /** Whether the person sees the window, or another application lies over it. Electron has no such function. */
  isSeen(): boolean {
    if (!this.isVisible() || this.#opacity === 0) return false
    const other = otherInFront()
    if (!other?.fillsScreen) return !other || this.#isLifted || this.#level !== undefined
    if (process.platform === 'darwin') return this.#options.type === 'panel' && this.#isOnAllSpaces
    return HIGHEST_LEVELS.includes(this.#level)
  }

  getTitle = (): string => this.#title

  close(): void {
    // A listener may have closed the window itself.
    if (allows(this, 'close') && !this.#destroyed) this.destroy()
  }

  destroy(): void {
    this.#tell(closePage)
    this.#closed()
  }

  /** Called when the window is gone. If nobody has used its page yet, the browser doesn't ask before it closes it. */
  #taken(): void {
    if (!this.#destroyed && !this.#askedToClose) this.emit('close', createEvent())
    this.#closed()
  }

  #closed(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#visible = false
    this.blur()
    windows.delete(this.id)
    this.webContents.destroy()
    endObject(this, BrowserWindow)
    this.emit('closed', createEvent())
    if (BrowserWindow.getAllWindows().every(other => other.#isUnseen)) fleet.emit('empty')
  }

  #failed(error: Error): void {
    if (!this.#destroyed) console.error(`A window could not be opened: ${error.message}`)
  }
}

/** As in Electron, numbers with fractions count as missing. */
function startingBounds(options: BrowserWindowConstructorOptions): Rectangle {
  const [width, height] = [whole(options.width) ?? 800, whole(options.height) ?? 600]
  const [x, y] = [whole(options.x), whole(options.y)]
  const hasPlace = x !== undefined && y !== undefined
  return {
    x: hasPlace ? x : Math.max(0, Math.round((screenArea.width - width) / 2)),
    y: hasPlace ? y : Math.max(0, Math.round((screenArea.height - height) / 2)),
    width,
    height,
  }
}

const whole = (value: number | undefined) => (Number.isInteger(value) ? value : undefined)
