/*
 * Loads the overlay's entry module against a fake bridge and a canvas without a context, then
 * counts how often a context is asked for as a measure of the frames drawn.
 */
import { expect, test, vi } from 'vitest'
import type { ChiefStateChange } from '../../contract/index.ts'
import { DEFAULT_PREFS } from '../../contract/overlay.ts'

test('at rest and in a meeting, the orb is drawn for a minute, and then again from the next change on', async () => {
  vi.useFakeTimers()
  // Does nothing until the module registers its listener, which then takes this place.
  let change: (change: ChiefStateChange) => void = () => {}
  vi.stubGlobal('overlayBridge', {
    getPrefs: async () => DEFAULT_PREFS,
    onStateChange: (listener: typeof change) => {
      change = listener
    },
    onPrefsChange: () => {},
    onFocusChange: () => {},
    onTtsAudio: () => {},
  })
  document.body.innerHTML = '<div class="stage"><canvas></canvas></div>'
  const frames = vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null)
  async function framesIn(seconds: number): Promise<number> {
    frames.mockClear()
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    return frames.mock.calls.length
  }

  // Imported only now, because the module looks up the bridge, the stage and the canvas while it
  // loads.
  await import('./main.ts')
  expect(await framesIn(10)).toBeGreaterThan(200)
  await framesIn(50)
  expect(await framesIn(10)).toBe(0)

  for (const state of ['idle', 'meeting'] as const) {
    // After 100 seconds of thinking the orb is still drawn, so the limit of a minute doesn't hold
    // for that state.
    change({ state: 'thinking' })
    await framesIn(100)
    expect(await framesIn(10)).toBeGreaterThan(400)

    // The minute counts from this change: frames still come in the first 50 seconds, and after 50
    // + 11 = 61 there are none.
    change({ state })
    expect(await framesIn(50)).toBeGreaterThan(1000)
    await framesIn(11)
    expect(await framesIn(10)).toBe(0)
  }
})
