/*
 * These tests hold the two request hooks to their rules on late, failed and overlapping answers. A
 * hook runs through `renderHook`, and each question it asks lands in a list of open promises,
 * which the test settles by index and in the order it likes. Index 0 is the question asked on
 * mounting, so a test has to count the questions asked so far to know which one it answers.
 */
import { act } from 'react'
import { expect, test } from 'vitest'
import { renderHook } from './testing.tsx'
import { useAction, useRequest } from './useRequest.ts'

/** Requests that are answered when the test says so. */
function requests<T>() {
  const calls: PromiseWithResolvers<T>[] = []
  return {
    ask: () => {
      const call = Promise.withResolvers<T>()
      calls.push(call)
      return call.promise
    },
    // Settled inside `act`, so that the state the answer sets is drawn before the next
    // expectation. An index that hasn't been asked yet is passed over silently.
    answer: (index: number, value: T) => act(async () => calls[index]?.resolve(value)),
    fail: (index: number, sentence: string) => act(async () => calls[index]?.reject(new Error(sentence))),
  }
}

type Answer = string | { ok: false; error: string }

test('an answer for older inputs is dropped, and never shown beside the new ones', async () => {
  const { ask, answer } = requests<Answer>()
  const view = await renderHook((id: string) => [id, useRequest(ask, [id])] as const, 'a')
  await answer(0, 'A')
  await view.rerender('b')
  await view.rerender('c')
  await answer(2, 'C')
  await answer(1, 'B')
  expect(view.now()[1]).toMatchObject({ value: 'C', error: null, underWay: false })
  // Goes through each render, not just the last one: `b: A` in this set would mean that the answer
  // for `a` was drawn once beside the input `b`.
  const shown = new Set(view.seen.map(([id, { value }]) => `${id}: ${value}`))
  expect([...shown]).toEqual(['a: undefined', 'a: A', 'b: undefined', 'c: undefined', 'c: C'])
})

test('a read that fails keeps the last value and says why, until it succeeds', async () => {
  const { ask, answer, fail } = requests<Answer>()
  const view = await renderHook(() => useRequest(ask), null)
  // `void` keeps `act` from waiting for the answer, which the test gives only later.
  const again = () => act(async () => void view.now().again())
  await answer(0, 'first')
  await again()
  expect(view.now()).toMatchObject({ value: 'first', underWay: true })
  await answer(1, { ok: false, error: 'The file is gone.' })
  expect(view.now()).toMatchObject({ value: 'first', error: 'The file is gone.', underWay: false })
  await again()
  await fail(2, 'No connection.')
  expect(view.now().error).toBe('No connection.')
  await again()
  // Storing a record counts as newer than question 3, which is still open, so its answer is
  // dropped.
  await act(async () => view.now().replace('stored'))
  await answer(3, 'older than what was stored')
  expect(view.now()).toMatchObject({ value: 'stored', error: null, underWay: false })
})

test('who asks again before the answer is there still sees answers, and never an older one after a newer', async () => {
  const { ask, answer } = requests<Answer>()
  const view = await renderHook(() => useRequest(ask), null)
  const again = () => act(async () => void view.now().again())
  await again()
  await again()
  await answer(0, 'first')
  expect(view.now()).toMatchObject({ value: 'first', underWay: true })
  await answer(2, 'third')
  await answer(1, 'second')
  expect(view.now()).toMatchObject({ value: 'third', underWay: false })
})

test('an action reports its newest run and answers every caller', async () => {
  const { ask, answer, fail } = requests<{ ok: boolean; error?: string; canceled?: true }>()
  const view = await renderHook(() => useAction(ask), null)
  const answers: unknown[] = []
  const run = () =>
    act(
      async () =>
        void view
          .now()
          .run()
          .then(given => answers.push(given)),
    )
  await run()
  await run()
  // Run 0 is no longer the newest, so its failure leaves the state alone, but its caller still
  // gets the record, as `answers` shows at the end.
  await fail(0, 'Too late to matter.')
  expect(view.now()).toMatchObject({ error: null, underWay: true })
  await answer(1, { ok: false, error: 'The name is taken.' })
  expect(view.now()).toMatchObject({ error: 'The name is taken.', underWay: false })
  await run()
  await answer(2, { ok: false, canceled: true })
  expect(view.now()).toMatchObject({ error: null, underWay: false })
  expect(answers).toEqual([
    { ok: false, error: 'Too late to matter.' },
    { ok: false, error: 'The name is taken.' },
    { ok: false, canceled: true },
  ])
})
