import { EventEmitter } from 'node:events'
import type { Display, Point, Rectangle, Screen } from 'electron'
import { requireReady } from '../ready.ts'

/** The size of the display that is assumed if there is none. */
export const screenArea: Readonly<Rectangle> = { x: 0, y: 0, width: 1920, height: 1080 }

type Known = Pick<Display, 'id' | 'bounds' | 'workArea' | 'scaleFactor'>

/** The display, as far as it is known. Only a page can say more, and only about the one that it is on. */
let display: Known = { id: 1, bounds: screenArea, workArea: screenArea, scaleFactor: 1 }

const emitter = new EventEmitter()

export function learnDisplay(learnt: Omit<Known, 'id'>): void {
  if (JSON.stringify({ ...display, ...learnt }) === JSON.stringify(display)) return
  display = { ...display, ...learnt }
  emitter.emit('display-metrics-changed', {}, display, ['bounds', 'workArea', 'scaleFactor'])
}

const scaled = ({ x, y }: Point, factor: number): Point => ({
  x: Math.round(x * factor),
  y: Math.round(y * factor),
})

const operations = {
  getAllDisplays: () => [display] as Display[],
  getPrimaryDisplay: () => display as Display,
  getDisplayNearestPoint: () => display as Display,
  dipToScreenPoint: point => scaled(point, display.scaleFactor),
  screenToDipPoint: point => scaled(point, 1 / display.scaleFactor),
  screenToDipRect: (_window, { width, height, ...corner }) => ({
    ...scaled(corner, 1 / display.scaleFactor),
    width: Math.round(width / display.scaleFactor),
    height: Math.round(height / display.scaleFactor),
  }),
} satisfies Partial<Screen>

export const screen = new Proxy(Object.assign(emitter, operations), {
  get(served, name) {
    requireReady("The 'screen' module can't be used before the app 'ready' event")
    return Reflect.get(served, name)
  },
})
