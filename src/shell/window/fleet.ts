import { EventEmitter } from 'node:events'
import type { BrowserWindow } from './browser-window.ts'

/** All open windows, and which of them has the focus. */
export const windows = new Map<number, BrowserWindow>()

/** Tells the application object of `created`, `focus`, `blur`, `gone` and `empty`. */
export const fleet = new EventEmitter()

/** Of any window. */
export const firstPaint = Promise.withResolvers<void>()

let focused: BrowserWindow | undefined
let reported: BrowserWindow | undefined

export const getFocused = (): BrowserWindow | null => focused ?? null

/** A window system tells where the focus came to rest, a little after it was asked to move it. */
export function moveFocus(next: BrowserWindow | undefined): void {
  if (focused === next) return
  focused = next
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
