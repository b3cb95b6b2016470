import { act, useEffect } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getControl, getDuplicateRegistrations, listControls } from '../shared/index.ts'
import { render } from '../shared/testing.tsx'
import { App } from './App.tsx'

vi.mock('./components/signIn/AuthRing.tsx', () => ({
  AuthRing({ onAuthenticated }: { onAuthenticated(name: string): void }) {
    useEffect(() => onAuthenticated('Rhea'), [onAuthenticated])
    return null
  },
}))

/**
 * The answer to calls that the bridge has nothing for. It rejects instead of staying open, so that
 * the views get to their failure state.
 */
const later = async () => {
  throw new Error('This is not available yet.')
}
const restartNow = vi.fn()
/**
 * Set once the app subscribes to `onReady`, so a test can call it only after rendering.
 */
let announceReady: (update: { version: string }) => void

/** A main process that has answers for the window and the start only. */
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.stubGlobal('matchMedia', () => ({
    matches: false,
    addEventListener() {},
    removeEventListener() {},
  }))
  const served = {
    platform: 'linux',
    boot: {
      getState: async () => ({ checks: [], done: false, totalMs: 0, cascadeEnabled: false }),
      setCascadeEnabled: async (enabled: boolean) => enabled,
      onCheck() {},
      onDone() {},
    },
    window: { isMaximized: async () => false, onMaximizedChanged: () => () => {} },
    update: {
      onAvailable: () => () => {},
      onReady: (callback: typeof announceReady) => {
        announceReady = callback
        return () => {}
      },
      restartNow,
    },
    voice: { sessionState() {}, dropSpeech() {} },
  }
  const listen = () => () => {}
  const others = {
    // What `served` defines comes first. Otherwise the name decides: `onChanged` would get a
    // subscription that returns its own removal, `list` a call that rejects.
    get: (known: object, name: string) =>
      Reflect.get(known, name) ?? (/^on[A-Z]/.test(name) ? listen : later),
  }
  vi.stubGlobal(
    'tavik',
    new Proxy(served, {
      get(all, name: string) {
        // A string can't be the target of a Proxy, so this one is handed out as it is.
        if (name === 'platform') return all.platform
        return /^on[A-Z]/.test(name) ? listen : new Proxy(Reflect.get(all, name) ?? {}, others)
      },
    }),
  )
})
// The bridge has to stay for now: the page still needs it when it is closed, which happens after this.
afterEach(() => void vi.restoreAllMocks())

/**
 * An id that isn't registered does nothing here and raises no error, so the expectation after it
 * has to show that the press had an effect.
 */
const press = (id: string) => act(async () => getControl(id)?.invoke())

test('the layout opens without its records, and every control is there under its name', async () => {
  const { page } = await render(<App />)
  expect(listControls().map(control => control.id)).toEqual(
    expect.arrayContaining([
      'app.openSettings',
      'app.toggle-show-user-menu',
      ...['telemetry', 'memory', 'workspace', 'dashboard', 'workflows', 'events', 'approvals', 'teach'].map(
        view => `app.play-click-3.${view}`,
      ),
    ]),
  )
  // No control is registered twice, so the gates' window buttons were removed before those of the title bar came.
  expect(getDuplicateRegistrations()).toEqual([])

  const heading = () => page.querySelector('[data-tvk-read-surface="secondary"] h2')?.textContent
  expect(heading()).toBe('Telemetry')
  await press('app.play-click-3.teach')
  expect(heading()).toBe('Teach')
})

test('the settings drawer switches the boot cascade for the next launch', async () => {
  const { page } = await render(<App />)
  await press('app.openSettings')
  await press('settings.workspace')
  const settings = () => page.querySelector('[data-tvk-read-surface="settings"]')?.textContent
  // Polled, because the stored setting arrives by a promise of its own after the drawer has
  // opened.
  await expect.poll(settings).toContain('OFF')
  await press('settings.ctrl-3')
  expect(getControl('settings.ctrl-3')?.label).toBe('ON')
})

test('a downloaded update is installed only when the user restarts', async () => {
  await render(<App />)
  expect(getControl('app.update-restart')).toBeUndefined()
  await act(async () => announceReady({ version: '0.9.8' }))
  expect(restartNow).not.toHaveBeenCalled()
  await press('app.update-restart')
  expect(restartNow).toHaveBeenCalledOnce()
})

test('an update that is ready while a gate still stands is offered behind it', async () => {
  const passed = Promise.withResolvers<never>()
  // The bridge wraps `boot` in a new Proxy at each access, but that has only a `get` trap. The spy
  // is therefore set on the object below it, and the app finds it there too.
  vi.spyOn(window.tavik.boot, 'getState').mockReturnValue(passed.promise)
  await render(<App />)
  await act(async () => announceReady({ version: '0.9.8' }))
  // The update was announced while this was still open. The rejection lets the start go on, and
  // the offer must not have been lost by then.
  await act(async () => passed.reject(new Error('no answer')))
  expect(getControl('app.update-restart')).toBeDefined()
})
