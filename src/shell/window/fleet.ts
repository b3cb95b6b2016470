import { EventEmitter } from 'node:events'
import { onAct } from '../person.ts'
import type { BrowserWindow } from './browser-window.ts'

/** All open windows, and which of them has the focus. */
export const windows = new Map<number, BrowserWindow>()

/** Emits `created`, `focus`, `blur`, `gone` and `empty` for the application. */
export const fleet = new EventEmitter()

/** Resolves when any window has been drawn for the first time. */
export const firstPaint = Promise.withResolvers<void>()

let focused: BrowserWindow | undefined
let reported: BrowserWindow | undefined

export const getFocused = (): BrowserWindow | null => focused ?? null

/** Another application in which the person works. Only a test can tell of one. */
interface OtherApplication {
  /** On macOS and Windows, most windows can't stand in front of such an application. */
  readonly fillsScreen?: boolean
  /** Whether macOS refuses to take the front from it. */
  readonly keepsFront?: boolean
}
let inFront: OtherApplication | undefined
let isHidden = false

export const otherInFront = (): OtherApplication | undefined => inFront
/** Whether the person has hidden all windows at once, as ⌘H does on macOS. */
export const isAppHidden = (): boolean => isHidden

export function showApp(): void {
  isHidden = false
}

/** Brings the person back from another application. */
export function comeBack(): void {
  inFront = undefined
  showApp()
}

onAct<OtherApplication | undefined>('app.leave', (other = {}) => {
  inFront = other
  for (const window of windows.values()) window.fallBehind()
  moveFocus(undefined)
})
onAct('app.hide', () => {
  inFront = {}
  isHidden = true
  moveFocus(undefined)
})

/** Moves the focus. The events follow a moment later, as from a real window system. */
export function moveFocus(next: BrowserWindow | undefined): void {
  if (focused === next) return
  focused = next
  if (next) comeBack()
  setImmediate(() => {
    if (focused === reported) return
    const previous = reported
    reported = focused
    report('blur', previous)
    report('focus', reported)
  })
}

function report(name: 'focus' | 'blur', window: BrowserWindow | undefined): void {
  if (!window || window.isDestroyed()) return
  window.emit(name)
  fleet.emit(name, window)
}
