import { EventEmitter } from 'node:events'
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

/** Moves the focus. The events follow a moment later, as from a real window system. */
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
