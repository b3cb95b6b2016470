import { EventEmitter } from 'node:events'
import type { Display, Point, Rectangle, Screen } from 'electron'
import { onAct } from '../person.ts'
import { requireReady } from '../ready.ts'

/** The size of the display that is assumed if there is none. */
export const screenArea: Readonly<Rectangle> = { x: 0, y: 0, width: 1920, height: 1080 }

type Known = Pick<Display, 'id' | 'bounds' | 'workArea' | 'scaleFactor'>

/** The display, as far as it is known. Only a page can say more, and only about the one that it is on. */
let display: Known = { id: 1, bounds: screenArea, workArea: screenArea, scaleFactor: 1 }

/** A second display, which only a test can plug in. */
let second: Known | undefined

const emitter = new EventEmitter()

onAct<Pick<Known, 'bounds'>>('screen.add', ({ bounds }) => {
  second = { id: 2, bounds, workArea: bounds, scaleFactor: 1 }
  emitter.emit('display-added', {}, second)
})
onAct('screen.remove', () => {
  const removed = second
  second = undefined
  emitter.emit('display-removed', {}, removed)
})

export function learnDisplay(learnt: Omit<Known, 'id'>): void {
  if (JSON.stringify({ ...display, ...learnt }) === JSON.stringify(display)) return
  display = { ...display, ...learnt }
  emitter.emit('display-metrics-changed', {}, display, ['bounds', 'workArea', 'scaleFactor'])
}

const scaled = ({ x, y }: Point, factor: number): Point => ({
  x: Math.round(x * factor),
  y: Math.round(y * factor),
})

/** How far a point lies outside of a display. */
function beyond({ bounds }: Known, { x, y }: Point): number {
  const { x: left, y: top, width, height } = bounds
  return Math.hypot(Math.max(left - x, 0, x - left - width + 1), Math.max(top - y, 0, y - top - height + 1))
}

const operations = {
  getAllDisplays: () => (second ? [display, second] : [display]) as Display[],
  getPrimaryDisplay: () => display as Display,
  getDisplayNearestPoint: point =>
    (second && beyond(second, point) < beyond(display, point) ? second : display) as Display,
  /** A browser doesn't tell where the pointer is. */
  getCursorScreenPoint: () => ({ x: 0, y: 0 }),
  dipToScreenPoint: point => scaled(point, display.scaleFactor),
  screenToDipPoint: point => scaled(point, 1 / display.scaleFactor),
  screenToDipRect: (_window, { width, height, ...corner }) => ({
    ...scaled(corner, 1 / display.scaleFactor),
    width: Math.round(width / display.scaleFactor),
    height: Math.round(height / display.scaleFactor),
  }),
} satisfies Partial<Screen>

/** On macOS everything is measured in points. */
const IN_PIXELS: readonly PropertyKey[] = ['dipToScreenPoint', 'screenToDipPoint', 'screenToDipRect']

export const screen = new Proxy(Object.assign(emitter, operations), {
  get(served, name) {
    requireReady("The 'screen' module can't be used before the app 'ready' event")
    if (process.platform === 'darwin' && IN_PIXELS.includes(name)) return undefined
    return Reflect.get(served, name)
  },
})
