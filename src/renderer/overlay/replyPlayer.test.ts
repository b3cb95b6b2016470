/*
 * Plays replies through a fake sound output on a fake clock and checks when their end is reported,
 * what loudness is reported, and whether the output is awake. Before each test a reply of one
 * sentence is sent whole and played for one second, so one of its two seconds is left.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LevelEvent } from '../../contract/index.ts'
import { createReplyPlayer } from './replyPlayer.ts'

/** A sound output whose clock stops while it is suspended. It then no longer reports the end of a sound. */
class FakeOutput {
  static last: FakeOutput
  isAwake = true
  /**
   * Seconds played up to the last suspension. The time since `since` is added only while the
   * output is awake.
   */
  private before = 0
  private since = Date.now()
  sampleRate = 48_000
  destination = {}
  constructor() {
    FakeOutput.last = this
  }
  get currentTime() {
    return this.before + (this.isAwake ? Date.now() - this.since : 0) / 1000
  }
  async resume() {
    // The player also resumes an output that is awake, before each sentence. Setting `since` then
    // would throw away the time already played.
    if (!this.isAwake) this.since = Date.now()
    this.isAwake = true
  }
  async suspend() {
    // The clock has to be read while `isAwake` is still true, or the stretch just played would be
    // lost.
    this.before = this.currentTime
    this.isAwake = false
  }
  /**
   * Every sentence lasts two seconds, whatever its bytes are.
   */
  decodeAudioData = async () => ({ duration: 2 })
  /**
   * These sources never call `onended`, so the end of a reply can only come from the player's own
   * timer.
   */
  createBufferSource = () => ({ connect() {}, disconnect() {}, start() {}, stop() {} })
}

class FakeAnalyser {
  frequencyBinCount = 128
  readonly context: FakeOutput
  constructor(context: FakeOutput) {
    this.context = context
  }
  connect() {}
  getByteFrequencyData = (spectrum: Uint8Array) => spectrum.fill(200)
}

const ended: number[] = []
let levels: LevelEvent[] = []
let play: ReturnType<typeof createReplyPlayer>

beforeEach(async () => {
  vi.useFakeTimers()
  vi.stubGlobal('AudioContext', FakeOutput)
  vi.stubGlobal('AnalyserNode', FakeAnalyser)
  ended.length = 0
  levels = []
  play = createReplyPlayer(
    seq => ended.push(seq),
    each => levels.push(each),
  )
  // A cancel also names the reply that comes next. Without it the player would drop the chunks of
  // reply 1 as not current.
  play({ audioB64: '', last: false, cancel: true, seq: 1 })
  play({ audioB64: 'AAAA', last: false, seq: 1 })
  play({ audioB64: '', last: true, seq: 1 })
  await vi.advanceTimersByTimeAsync(1000)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('with the end of a reply, no more sound is reported', async () => {
  expect(levels.at(-1)?.active).toBe(true)
  // The remaining second passes, with 200 ms to spare.
  await vi.advanceTimersByTimeAsync(1200)
  expect(ended).toEqual([1])
  expect(levels.at(-1)?.active).toBe(false)
  levels = []
  await vi.advanceTimersByTimeAsync(1000)
  expect(levels).toEqual([])
})

test('a reply that is held goes on from there, and ends that much later', async () => {
  play({ audioB64: '', last: false, hold: true, seq: 1 })
  await vi.advanceTimersByTimeAsync(5000)
  expect([ended, FakeOutput.last.isAwake]).toEqual([[], false])
  play({ audioB64: '', last: false, hold: false, seq: 1 })
  // One second was left when the hold began. After 900 ms the reply is still playing, and after
  // 900 + 200 = 1100 it has ended; the five seconds of the hold don't count.
  await vi.advanceTimersByTimeAsync(900)
  expect([ended, FakeOutput.last.isAwake]).toEqual([[], true])
  await vi.advanceTimersByTimeAsync(200)
  expect(ended).toEqual([1])
})

test('a reply after one that was cut off while it was held is heard', async () => {
  play({ audioB64: '', last: false, hold: true, seq: 1 })
  // Cutting off lifts the hold as well. If it stayed, the sentence of reply 2 would be scheduled
  // on an output that is never resumed.
  play({ audioB64: '', last: false, cancel: true, seq: 2 })
  play({ audioB64: 'AAAA', last: false, seq: 2 })
  await vi.advanceTimersByTimeAsync(100)
  expect(FakeOutput.last.isAwake).toBe(true)
})
