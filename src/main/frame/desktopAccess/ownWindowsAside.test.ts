/*
 * Checks that our windows are transparent while a picture is taken, and get their opacity back
 * whether it succeeds, fails or hangs.
 */
import { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { withoutOwnWindows } from './ownWindowsAside.ts'

const DISPLAY = { x: 0, y: 0, width: 1920, height: 1080 }

test('our windows come back after each picture, also one that fails or never comes', async () => {
  Object.defineProperty(process, 'platform', { value: 'darwin' })
  // The limit shrinks to 300 ms, so that the picture that never comes is given up quickly.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
    const late = new AbortController()
    setTimeout(() => late.abort(new Error('late')), 300)
    return late.signal
  })
  const window = new BrowserWindow({ opacity: 0.5 })
  const endings = [
    async () => 'picture',
    () => Promise.reject(new Error('failed')),
    () => new Promise(() => {}),
  ]
  for (const ending of endings) {
    const during: number[] = []
    const taken = withoutOwnWindows(DISPLAY, () => {
      during.push(window.getOpacity())
      return ending()
    })
    await taken.catch(() => {})
    expect(during).toEqual([0])
    // The windows return only 250 ms after the last picture, hence the polling.
    await expect.poll(() => window.getOpacity()).toBe(0.5)
  }
})
