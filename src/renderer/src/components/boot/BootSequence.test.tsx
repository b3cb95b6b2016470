/*
 * Runs BootSequence against a stubbed main process and fake timers. `start` renders it with a
 * given state, keeps the callbacks it registers, and returns helpers that push checks, report the
 * end, click or press keys. Tests then move the clock with `pass` and count the calls of
 * onComplete, which must be one at most however the cascade ends.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { BootCheck, BootState } from '../../../../contract/index.ts'
import { render } from '../../../shared/testing.tsx'
import { BootSequence } from './BootSequence.tsx'

/**
 * vi.mock is moved above the imports, so the object its factory returns has to be hoisted as well.
 */
const sounds = vi.hoisted(() => ({ playBootComplete: vi.fn() }))
vi.mock('../../lib/sounds.ts', () => sounds)

const check = (name: string, ok = true): BootCheck => ({
  name,
  label: name,
  ok,
  detail: `${name} read`,
  atMs: 1,
})
const six = ['a', 'b', 'c', 'd', 'e', 'f'].map(name => check(name))

/** Shows the cascade with a main process that answers with `state`, or refuses. */
async function start(state: Partial<BootState> | Error, { reducedMotion = false } = {}) {
  // Filled by onCheck and onDone below, so that a test can call the component's own callbacks
  // later, as the main process would.
  const push: { check?: (check: BootCheck) => void; done?: (end: { totalMs: number }) => void } = {}
  vi.stubGlobal('matchMedia', () => ({ matches: reducedMotion }))
  vi.stubGlobal('tavik', {
    boot: {
      getState: async () => {
        // Thrown inside an async function, this becomes a rejected promise, which the component
        // handles in its second `then` callback.
        if (state instanceof Error) throw state
        return { checks: [], done: false, totalMs: 0, cascadeEnabled: true, ...state }
      },
      onCheck: (callback: typeof push.check) => {
        push.check = callback
      },
      onDone: (callback: typeof push.done) => {
        push.done = callback
      },
    },
  })
  const onComplete = vi.fn()
  const { page } = await render(<BootSequence onComplete={onComplete} />)
  const cascade = page.querySelector<HTMLElement>('[data-boot-cascade]')
  return {
    onComplete,
    rows: () => [...page.querySelectorAll('[data-boot-line]')].map(row => row.textContent),
    summary: () => page.querySelector('[data-boot-summary]')?.textContent,
    // Wrapped in act, so that the state updates and effects are through before a test looks at the
    // page.
    check: (each: BootCheck) => act(async () => push.check?.(each)),
    done: (totalMs: number) => act(async () => push.done?.({ totalMs })),
    click: () => act(async () => cascade?.click()),
    press: (key: string) =>
      act(async () =>
        document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })),
      ),
  }
}

/**
 * The async variant also lets promises settle between timers, and act applies the updates that
 * follow.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
let log: ReturnType<typeof vi.spyOn>

beforeEach(() => {
  vi.useFakeTimers()
  log = vi.spyOn(console, 'log').mockImplementation(() => {})
  // The mock is shared by the whole file; without this, calls from one test would count in the
  // next.
  sounds.playBootComplete.mockClear()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('a page that loads after a clean start shows it whole and goes on by itself, once', async () => {
  const boot = await start({ checks: six, done: true, totalMs: 1184 })
  expect(boot.rows()).toHaveLength(6)
  expect(boot.summary()).toBe('> ALL CHECKS PASSED · BOOT 1184MS')
  expect(sounds.playBootComplete).toHaveBeenCalledOnce()

  // The pause of 500 ms is over now and the fade has begun. The click and Escape fall into the
  // fade and must not start a second one; onComplete comes 500 ms later.
  await pass(500)
  await boot.click()
  await boot.press('Escape')
  expect(boot.onComplete).not.toHaveBeenCalled()
  await pass(5000)
  expect(boot.onComplete).toHaveBeenCalledOnce()
})

test('a failed check waits for the user', async () => {
  const boot = await start({ checks: [check('a')] })
  await boot.check(check('b', false))
  // The second "b" has succeeded, but the first report under a name counts, so the failure stays
  // in the rows and the summary.
  await boot.check(check('b'))
  await boot.done(900)
  expect(boot.rows()).toEqual(['> a... OK a read', '> b... FAIL b read'])
  expect(boot.summary()).toBe('> BOOT COMPLETED WITH 1 FAILED CHECK(S) IN 900MS — CLICK TO CONTINUE')

  await pass(60_000)
  expect(boot.onComplete).not.toHaveBeenCalled()
  await boot.click()
  await pass(500)
  expect(boot.onComplete).toHaveBeenCalledOnce()
})

test('Escape skips a start that is not over, without a click first', async () => {
  const boot = await start({})
  await boot.press('Escape')
  // The start goes on after the skip. Its clean end would dismiss the cascade again, yet
  // onComplete is still called once.
  await boot.check(check('a'))
  await boot.done(900)
  await pass(5000)
  expect(boot.onComplete).toHaveBeenCalledOnce()
})

test('an end without any check makes no sound and waits', async () => {
  // The list of checks is empty, so the start doesn't count as ended, though the summary is shown:
  // it needs only `done`.
  const boot = await start({ done: true, totalMs: 5 })
  await pass(60_000)
  expect(boot.summary()).toBe('> ALL CHECKS PASSED · BOOT 5MS')
  expect(sounds.playBootComplete).not.toHaveBeenCalled()
  expect(boot.onComplete).not.toHaveBeenCalled()
})

test.each([
  ['switched off', { cascadeEnabled: false }, false, 'setting off'],
  ['switched off, with reduced motion', { cascadeEnabled: false }, true, 'setting off'],
  ['reduced motion', {}, true, 'prefers-reduced-motion'],
])('ends at once: %s', async (_case, state, reducedMotion, reason) => {
  const boot = await start({ checks: six, done: true, ...state }, { reducedMotion })
  expect(boot.onComplete).toHaveBeenCalledOnce()
  // No rows although six checks were in the state: the content is never shown when the cascade is
  // skipped.
  expect(boot.rows()).toEqual([])
  expect(log).toHaveBeenCalledWith(`[Boot] cascade SKIPPED (${reason})`)
  await pass(5000)
  expect(boot.onComplete).toHaveBeenCalledOnce()
})

test('ends at once when the state can’t be read', async () => {
  const boot = await start(new Error('no answer'))
  expect(boot.onComplete).toHaveBeenCalledOnce()
})
