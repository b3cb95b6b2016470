/*
 * Feeds `cutSegments` made-up speech scores and checks the lengths of the pieces it tells. The
 * steps are numbered through their samples, so the last part can also prove that nothing was lost,
 * doubled or swapped.
 */
import { expect, test } from 'vitest'
import { cutSegments, msOf } from './segments.ts'

/**
 * At 16 samples per millisecond this is 96 ms, the amount by which the loop in `sound` advances.
 */
const STEP = 1536

test('speech is cut at pauses, a long talk at a breath and at the latest after 30 seconds, and no word is lost', () => {
  const segments: Float32Array[] = []
  const { hear, end } = cutSegments(segment => segments.push(segment))
  let steps = 0
  const sound = (score: number, ms: number) => {
    // Rounds up to whole steps: 90 ms still feeds one.
    for (let heard = 0; heard < ms; heard += 96) hear(new Float32Array(STEP).fill(++steps), score)
  }
  const lengths = () => segments.splice(0).map(segment => Math.round(msOf(segment) / 1000))

  sound(0, 10_000)
  sound(0.9, 90)
  sound(0, 5000)
  expect(lengths(), 'a knock').toEqual([])

  sound(0.9, 2000)
  sound(0, 5000)
  expect(lengths(), 'a sentence').toEqual([4])

  sound(0.9, 22_000)
  sound(0, 300)
  sound(0.9, 2000)
  sound(0, 5000)
  expect(lengths(), 'a breath').toEqual([23, 3])

  const first = steps + 1
  sound(0.9, 70_000)
  end()
  end()
  expect(segments.every(segment => msOf(segment) <= 30_000)).toBe(true)
  const heard = segments.flatMap(segment => [...segment].filter((_, at) => at % STEP === 0))
  const spoken = heard.filter(step => step >= first)
  expect(spoken).toEqual(Array.from({ length: steps - first + 1 }, (_, at) => first + at))
})
