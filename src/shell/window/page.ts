import type { Rectangle } from 'electron'
import type { Session } from '../browser/connection.ts'
import { type Browser, headless } from '../browser/start.ts'
import { firstPaint } from './fleet.ts'
import { learnDisplay, screenArea } from './screen.ts'
import { openVisible } from './visible.ts'

export interface Page {
  readonly session: Session
  readonly targetId: string
  readonly browser: Browser
  /** Whether somebody can see the page's window. */
  readonly isOnDisplay: boolean
}

export type WindowState = 'normal' | 'minimized' | 'maximized'

interface WindowBounds {
  readonly left?: number
  readonly top?: number
  readonly width?: number
  readonly height?: number
  readonly windowState?: WindowState
}

const prepared = new WeakMap<Browser, Promise<Page>>()

/** Opens the page of the first window while the application is still loading. */
export function preparePage(browser: Browser): void {
  if (!headless) return
  const page = openInvisible(browser).then(targetId => attach(browser, targetId))
  page.catch(() => {})
  prepared.set(browser, page)
}

/**
 * Opens a window with a page. `place` is where the application wants it; if it says nothing, that is the middle of the
 * screen.
 */
export async function openPage(
  browser: Browser,
  bounds: Rectangle,
  place: Partial<Rectangle>,
  color: string,
): Promise<Page> {
  const waiting = prepared.get(browser)
  prepared.delete(browser)
  const page = await (waiting ?? openNew(browser, color))
  // What it shows may measure itself.
  await placePage(page, headless ? bounds : await onScreen(page, bounds, place))
  return page
}

async function openNew(browser: Browser, color: string): Promise<Page> {
  return attach(browser, await (headless ? openInvisible(browser) : openVisible(browser, color)))
}

/** The window's place, moved onto the display if necessary. Only a page knows how large that is. */
async function onScreen(
  { session }: Page,
  asked: Rectangle,
  { x, y }: Partial<Rectangle>,
): Promise<Rectangle> {
  const expression =
    '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight, screen.width, screen.height, devicePixelRatio]'
  const { result } = await session.send('Runtime.evaluate', { expression, returnByValue: true })
  const [left = 0, top = 0, screenWidth = 0, screenHeight = 0, ...whole] = result.value as number[]
  const [wholeWidth = 0, wholeHeight = 0, scaleFactor = 1] = whole
  learnDisplay({
    bounds: { x: 0, y: 0, width: wholeWidth, height: wholeHeight },
    workArea: { x: left, y: top, width: screenWidth, height: screenHeight },
    scaleFactor,
  })
  const width = Math.min(asked.width, screenWidth)
  const height = Math.min(asked.height, screenHeight)
  return {
    x: x ?? left + Math.round((screenWidth - width) / 2),
    y: y ?? top + Math.round((screenHeight - height) / 2),
    width,
    height,
  }
}

/** Opens a page that isn't shown. `browserContextId` is that of its session, if that isn't the application's own. */
async function openInvisible({ browser }: Browser, browserContextId?: string): Promise<string> {
  const { width, height } = screenArea
  const { targetId } = await browser.send('Target.createTarget', {
    url: 'about:blank',
    newWindow: true,
    width,
    height,
    browserContextId,
  })
  return targetId
}

async function attach(browser: Browser, targetId: string, isOnDisplay = !headless): Promise<Page> {
  const { sessionId } = await browser.browser.send('Target.attachToTarget', { targetId, flatten: true })
  return { session: browser.session(sessionId), targetId, browser, isOnDisplay }
}

/**
 * Opens a page without a window. It isn't drawn, but it can be heard. The browser only allows that beside another page,
 * so this waits for the first one that is shown.
 */
export async function openUnseen(browser: Browser, bounds: Rectangle): Promise<Page> {
  await firstPaint.promise
  const { targetId } = await browser.browser.send('Target.createTarget', { url: 'about:blank', hidden: true })
  const page = await attach(browser, targetId, false)
  placePage(page, bounds)
  return page
}

/** Opens the page of a window that is never shown. */
export async function openUnnoticed(
  browser: Browser,
  browserContextId: string,
  bounds: Rectangle,
): Promise<Page> {
  const page = await attach(browser, await openInvisible(browser, browserContextId), false)
  placePage(page, bounds)
  return page
}

/**
 * Gives a page its place and size. Without a display, windows have no frame, so the page is as large as its window.
 * Larger text leaves it less room.
 */
export async function placePage(
  page: Page,
  { x, y, width, height }: Rectangle,
  zoomFactor = 1,
): Promise<void> {
  if (!page.isOnDisplay) {
    const room = { width: Math.round(width / zoomFactor), height: Math.round(height / zoomFactor) }
    const metrics = { ...room, deviceScaleFactor: zoomFactor === 1 ? 0 : zoomFactor, mobile: false }
    void page.session.send('Emulation.setDeviceMetricsOverride', metrics)
  } else {
    await changeWindow(page, { left: x, top: y, width, height })
  }
}

/** Minimises a window or makes it fill the display, if there is one. */
export function setWindowState(page: Page, windowState: WindowState): void {
  if (page.isOnDisplay) void changeWindow(page, { windowState })
}

export function raisePage({ session, isOnDisplay }: Page): void {
  if (isOnDisplay) void session.send('Page.bringToFront')
}

/** The place and state of a window, after the person has changed them. */
export async function readWindow({ browser, targetId }: Page): Promise<Rectangle & { state: WindowState }> {
  const { bounds } = await browser.browser.send('Browser.getWindowForTarget', { targetId })
  const { left: x = 0, top: y = 0, width = 0, height = 0, windowState } = bounds
  return {
    x,
    y,
    width,
    height,
    state: windowState === 'fullscreen' ? 'maximized' : (windowState ?? 'normal'),
  }
}

function changeWindow({ browser, targetId }: Page, bounds: WindowBounds): Promise<unknown> {
  return browser.browser
    .send('Browser.getWindowForTarget', { targetId })
    .then(({ windowId }) => browser.browser.send('Browser.setWindowBounds', { windowId, bounds }))
    .catch(() => {})
}

export function closePage({ browser, targetId }: Page): void {
  void browser.browser.send('Target.closeTarget', { targetId })
}
