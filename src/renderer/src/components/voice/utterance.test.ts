import { expect, test } from 'vitest'
import { followSpeech, tellUserApart, WORD_SCORE } from './utterance.ts'

test('speech is kept from half a second before, and its length is that of the words alone', () => {
  const told: string[] = []
  const speech = followSpeech({
    speaks: () => {
      told.push('speaks')
      speech.keep()
    },
    ended: durationMs => told.push(`${durationMs}`),
  })
  const hear = (score: number, count: number, patienceMs = 960) => {
    for (let step = 0; step < count; step++)
      speech.hear(new Float32Array(1536).fill(score), score, patienceMs)
  }
  hear(0, 20)
  hear(0.9, 4)
  hear(0.1, 3)
  hear(0.9, 1)
  hear(0, 9)
  expect(told).toEqual(['speaks'])
  hear(0, 1)
  expect(told).toEqual(['speaks', `${8 * 96}`])
  expect(speech.take().length / 1536).toBe(5 + 8 + 10)

  // A short pause is enough here, as while Kaelo speaks.
  hear(0.9, 2, 192)
  hear(0, 2, 192)
  expect(told.slice(2)).toEqual(['speaks', '192'])

  // Ends here, as when the user releases the button. The silence after it isn't a part of it.
  speech.take()
  hear(0.9, 6)
  speech.drop()
  speech.drop()
  hear(0, 20)
  expect(told.slice(4)).toEqual(['speaks', '0'])

  // This room is never quiet, so the longest time ends it.
  hear(0.9, 3200)
  expect(told.slice(6)).toEqual(['speaks', '300000'])
})

test('who began while Kaelo couldn’t be interrupted is kept from their first word', () => {
  let isDeaf = true
  const speech = followSpeech({ speaks: () => isDeaf || speech.keep(), ended() {} }, WORD_SCORE)
  const hear = (step: number) => speech.hear(new Float32Array([step]), step < 20 ? 0 : 0.9, 960)
  for (let step = 0; step < 50; step++) {
    isDeaf = step < 40
    hear(step)
  }
  const kept = speech.take()
  expect(kept[0]).toBeLessThan(20)
  expect(kept.at(-1)).toBe(49)
})

// Scores that the detector has really given to words and noises during a reply, in per cent.
test.each<readonly [sound: string, scores: readonly number[], told: readonly string[]]>([
  ['Stop!', [80, 67, 27], ['speaks', '192']],
  ['Stopp!', [32, 47, 24], ['speaks', '192']],
  ['Halt!', [29, 92, 91, 59], ['speaks', '288']],
  ['¡Sí!', [63, 99, 33], ['speaks', '288']],
  ['No', [43, 98, 99, 85], ['speaks', '384']],
  ['a cough', [2, 19, 4], []],
  ['a thump on the table', [21, 51, 26], ['0']],
])('in a conversation, %s is told from other sounds', (_sound, scores, expected) => {
  const told: string[] = []
  const speech = followSpeech(
    {
      speaks() {
        told.push('speaks')
        speech.keep()
      },
      ended: durationMs => told.push(`${durationMs}`),
    },
    WORD_SCORE,
  )
  for (const score of [...scores, ...Array(12).fill(0)]) speech.hear(new Float32Array(1), score / 100, 960)
  expect(told).toEqual(expected)
})

test('a soft radio isn’t the user, nor does Kaelo’s own voice make them one', () => {
  const isUsers = tellUserApart()
  const hear = (loudness: number, steps = 12, isKaeloSilent = true) =>
    Array.from({ length: steps }, () =>
      isUsers(new Float32Array(1536).fill(loudness), 0.9, isKaeloSilent),
    ).at(-1)
  expect(hear(0.01)).toBe(true)
  expect(hear(0.1)).toBe(true)
  expect(hear(0.01)).toBe(false)
  expect(hear(0.03)).toBe(true)
  // Nor does one loud call make the user too quiet.
  hear(0.9, 8)
  for (let step = 0; step < 10; step++) isUsers(new Float32Array(1536), 0, true)
  hear(0.9, 20, false)
  expect(hear(0.03)).toBe(true)
  // Whoever has moved away is heard again after some minutes.
  expect(hear(0.01, 1500)).toBe(true)
})

test('whoever has called Kaelo is told from a soft radio before they have said anything else', () => {
  const isUsers = tellUserApart(0.1)
  expect(isUsers(new Float32Array(1536).fill(0.03), 0.9, true)).toBe(true)
  expect(isUsers(new Float32Array(1536).fill(0.012), 0.9, true)).toBe(false)
})

test('after a single word a soft radio isn’t the user, but whoever goes on more softly is', () => {
  const isUsers = tellUserApart()
  const hear = (loudness: number, score = 0.9) => isUsers(new Float32Array(1536).fill(loudness), score, true)
  expect([0.3, 0.3, 0.3, 0.3].map(each => hear(each))).toEqual([true, true, true, true])
  expect(hear(0.035)).toBe(true)
  expect(hear(0.015)).toBe(false)
  // The news is read with pauses.
  for (let step = 0; step < 10; step++) hear(0.005, 0.2)
  expect(hear(0.015)).toBe(false)
  // The word was for somebody in the next room.
  for (let step = 0; step < 10; step++) hear(0.001, 0)
  expect(hear(0.015)).toBe(true)
})
