/*
 * Runs `runAction` against a pretend desktop and a pretend list of browser tabs, so no real
 * pointer, key or window is touched. `front`, `typed` and `site` are what the pretend desktop
 * knows; its methods read and change them, and they are set anew before each test. `pressed` is
 * not reset there and keeps its calls from one test to the next, so a test that counts clicks
 * depends on order or clears it first.
 */
import '../../frame/storage/testing.ts'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PlatformAdapter, TypingOptions } from '../../frame/desktopAccess/index.ts'
import { runAction } from './actions.ts'

let front: string
let typed: string
/** The title of the browser's window, which doesn't tell its address. */
let site: string
const pressed = vi.fn()

const adapter = {
  startDispatcher: async () => {},
  stopDispatcher: async () => {},
  activateTarget: async appId => {
    front = appId
    // The application is in front at once, but the answer takes 20 ms. The test with Escape needs
    // this gap to abort in.
    await new Promise(resolve => setTimeout(resolve, 20))
    return { ok: true, measuredFrontmost: appId }
  },
  getDisplays: () => [
    { id: 1, bounds: { x: 0, y: 0, width: 800, height: 600 }, scaleFactor: 1, primary: true },
  ],
  getFrontmost: async () => ({ appId: front, appName: front }),
  listTargets: async () => [
    {
      appId: 'org.mozilla.firefox',
      name: 'Firefox',
      pid: 2,
      windows: [{ title: site, bounds: { x: 0, y: 0, width: 100, height: 100 }, isOnscreen: true }],
    },
    {
      appId: 'com.notes',
      name: 'Notes',
      pid: 1,
      windows: [{ title: '', bounds: { x: 0, y: 0, width: 100, height: 100 }, isOnscreen: true }],
    },
  ],
  cursorLocation: async () => ({ x: 500, y: 500 }),
  dispatchClick: async (x, y) => {
    pressed(x, y)
    return { requested: { x, y }, observed: { x, y }, delta: 0 }
  },
  dispatchType: async (text: string, { signal }: TypingOptions = {}) => {
    for (const letter of text) {
      signal?.throwIfAborted()
      typed += letter
      // Another application takes the front after four letters. At 5 ms a letter and a look every
      // 200 ms, some 40 of the 1100 letters are typed before the watch notices; the limit of 500
      // leaves room for slow timers.
      if (typed === 'Dear') front = 'com.chat'
      await new Promise(resolve => setTimeout(resolve, 5))
    }
  },
} satisfies Partial<PlatformAdapter>

vi.mock('../../frame/desktopAccess/index.ts', async original => ({
  ...(await original<object>()),
  getPlatformAdapter: () => adapter,
  resolveAppTarget: async (name: string) => ({
    ok: true,
    bundleId: { Vault: 'com.1password', Firefox: 'org.mozilla.firefox' }[name] ?? 'com.notes',
  }),
}))

vi.mock('../../frame/debugging/index.ts', async original => ({
  ...(await original<object>()),
  listTabs: async () => [{ url: 'file:///home/ada/notes.html', webSocketDebuggerUrl: 'ws://127.0.0.1:1' }],
}))

beforeEach(() => {
  front = 'com.chat'
  typed = ''
  site = 'News — Mozilla Firefox'
  // On Linux `runOnDesktop` brings nothing to the front and checks no windows, so these tests
  // would fail there without a fixed platform.
  vi.stubGlobal('process', { ...process, platform: 'darwin' })
})
afterEach(() => vi.unstubAllGlobals())

const run = (actionType: string, params: object = {}, target = 'Notes') =>
  runAction({ actionType, target, params: { ...params } }, 9222, new AbortController().signal)

test('typing ends when another application comes to the front', async () => {
  await expect(run('type', { text: 'Dear Otto, '.repeat(100) })).rejects.toThrow('is no longer in front')
  expect(typed.length).toBeLessThan(500)
})

test('a click reaches only the windows of the application that was allowed', async () => {
  expect(await run('click', { x: 10, y: 10 })).toEqual({ clicked: 'left' })
  // The point is on the display of 800 by 600, but outside both windows, which end at 100. At 5000
  // even the display is missed, which is checked first.
  await expect(run('click', { x: 200, y: 10 })).rejects.toThrow("no window of 'com.notes'")
  await expect(run('click', { x: 5000, y: 10 })).rejects.toThrow('no display')
  // If one coordinate is missing, the click goes to where the pointer is.
  await expect(run('click', { x: 10 })).rejects.toThrow('At 500, 500')
  await expect(run('click', { x: 10, y: 10 }, 'Vault')).rejects.toThrow('money or passwords')
  // One entry for five attempts: each refusal came before `dispatchClick`.
  expect(pressed.mock.calls).toEqual([[10, 10]])
})

test('a browser that doesn’t tell its address is known by its title', async () => {
  expect(await run('click', { x: 10, y: 10 }, 'Firefox')).toEqual({ clicked: 'left' })
  site = 'PayPal: Summary — Mozilla Firefox'
  await expect(run('click', { x: 10, y: 10 }, 'Firefox')).rejects.toThrow('money or passwords')
})

test('Escape also counts while the application comes to the front', async () => {
  pressed.mockClear()
  const halt = new AbortController()
  const click = runAction(
    { actionType: 'click', target: 'Notes', params: { x: 10, y: 10 } },
    9222,
    halt.signal,
  )
  // Fires during the 20 ms of `activateTarget`. The signal is checked again after `bringToFront`,
  // so the click is never sent.
  setTimeout(() => halt.abort(new Error('Escape')))
  await expect(click).rejects.toThrow('Escape')
  expect(pressed).not.toHaveBeenCalled()
})

test('in a tab with a file of this computer, an agent only opens a web page', async () => {
  const leave = { expression: "location = 'file:///etc/passwd'" }
  await expect(run('cdpScript', leave)).rejects.toThrow('shows a file of this computer')
  // Navigating is exempt from the check for local files, so it fails later and with another
  // message.
  await expect(run('cdpNavigate', { url: 'http://pages.test/' })).rejects.toThrow('can’t be reached')
})
