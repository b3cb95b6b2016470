/*
 * Checks the computed sounds against a fake audio context that makes no sound but records sources
 * and gain levels in static fields. Each test imports the module afresh, because its volume,
 * context and running hum live in module variables. Timers are faked, so delayed sounds and the
 * end of the hum come only when a test advances the clock. Sources never end by themselves here; a
 * test calls `onended` itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

/** Records which sources sound, and the levels that gains are set to. Everything else only has to exist. */
class FakeAudio {
  static levels: number[] = []
  /**
   * `stop` stays null until a stop is scheduled, which is how a running hum is told from a short
   * burst.
   */
  static sources: { node?: { onended?: () => void }; start: number; stop: number | null }[] = []
  static isOpen = false
  currentTime = 10
  sampleRate = 48_000
  resume = async () => {
    FakeAudio.isOpen = true
  }
  suspend = async () => {
    FakeAudio.isOpen = false
  }
  destination = {}
  createBuffer = (_channels: number, length: number) => ({ getChannelData: () => new Float32Array(length) })
  createBiquadFilter = () => this.node({ frequency: {}, Q: {} })
  createBufferSource = () => this.source()
  createOscillator = () => this.source()

  createGain() {
    const level = (value: number) => FakeAudio.levels.push(value)
    const gain = {
      set value(level: number) {
        FakeAudio.levels.push(level)
      },
      setValueAtTime: level,
      linearRampToValueAtTime: level,
      exponentialRampToValueAtTime: level,
    }
    return this.node({ gain })
  }

  private source() {
    const record: (typeof FakeAudio.sources)[number] = { start: Number.NaN, stop: null }
    FakeAudio.sources.push(record)
    const frequency = { setValueAtTime() {}, linearRampToValueAtTime() {} }
    const node = this.node({
      onended: undefined as (() => void) | undefined,
      frequency,
      start: (at: number) => {
        record.start = at
      },
      // The hum is stopped without a time, so the default puts a number in place of null.
      stop: (at = this.currentTime) => {
        record.stop = at
      },
    })
    // The module sets `onended` on this same object, so tests can reach the handler through the
    // record.
    record.node = node
    return node
  }

  private node<T extends object>(members: T) {
    // Returns the target, as the real `connect` does, since the module builds its chains from that
    // result.
    return { ...members, connect: (to: unknown) => to }
  }
}

let sounds: typeof import('./sounds.ts')
beforeEach(async () => {
  vi.useFakeTimers()
  vi.resetModules()
  // Has to come before the import, which reads the stored volume as it loads.
  localStorage.clear()
  FakeAudio.levels = []
  FakeAudio.sources = []
  vi.stubGlobal('AudioContext', FakeAudio)
  sounds = await import('./sounds.ts')
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('the volume is held to its range, and 0 silences what is played after it', () => {
  sounds.setMasterVolume(1.5)
  expect(sounds.getMasterVolume()).toBe(1)
  sounds.setMasterVolume(-0.2)
  expect(sounds.getMasterVolume()).toBe(0)
  sounds.playBootComplete()
  vi.advanceTimersByTime(500)
  // The bass, and the snap that follows after 500 ms.
  expect(FakeAudio.sources).toHaveLength(2)
  expect(new Set(FakeAudio.levels)).toEqual(new Set([0]))
})

test('a volume that was chosen outlives the page, silence too', async () => {
  sounds.setMasterVolume(0)
  vi.resetModules()
  const next = await import('./sounds.ts')
  expect(next.getMasterVolume()).toBe(0)
})

test('one hum sounds at a time, and ends by itself', () => {
  const humming = () => FakeAudio.sources.filter(source => source.stop === null)
  sounds.playAgentActivation()
  const [first] = humming()
  vi.advanceTimersByTime(3000)
  sounds.playAgentActivation()
  expect(humming()).toHaveLength(1)
  expect(humming()).not.toContain(first)
  // Now at 6000 ms: the first hum's timer, due at 4000, must not have stopped the second, which
  // lasts until 7000.
  vi.advanceTimersByTime(3000)
  expect(humming()).toHaveLength(1)
  vi.advanceTimersByTime(3000)
  expect(humming()).toEqual([])
})

test('the output is open only while something sounds', () => {
  sounds.playClick()
  sounds.playAuthSuccess()
  const [click, ...tones] = FakeAudio.sources
  // The two tones are still playing, so the output must stay open.
  click?.node?.onended?.()
  expect(FakeAudio.isOpen).toBe(true)
  for (const { node } of tones) node?.onended?.()
  expect(FakeAudio.isOpen).toBe(false)
  sounds.playClick()
  expect(FakeAudio.isOpen).toBe(true)
})

test('a page without audio is silent, and whoever plays a sound goes on', () => {
  vi.stubGlobal('AudioContext', undefined)
  for (const name of ['playClick', 'playAgentActivation', 'playBootComplete', 'playAuthSuccess'] as const) {
    expect(sounds[name]).not.toThrow()
  }
})
