import { getEventListeners } from 'node:events'
import { expect, test } from 'vitest'
import { inLine, unlessAborted } from './index.ts'

test('a line goes on after a failure, and its work never overlaps', async () => {
  const done: string[] = []
  const piece = (name: string) => async () => {
    done.push(`${name} begins`)
    await new Promise(setImmediate)
    done.push(`${name} ends`)
    if (name === 'a') throw new Error('refused')
  }
  const [a, b] = [inLine('desk', piece('a')), inLine('desk', piece('b'))]
  await expect(a).rejects.toThrow('refused')
  await b
  expect(done).toEqual(['a begins', 'a ends', 'b begins', 'b ends'])
})

test('nobody waits after the end, and a task of many steps gathers no listeners', async () => {
  const stop = new AbortController()
  for (let step = 0; step < 3; step++) await unlessAborted(Promise.resolve(), stop.signal)
  expect(getEventListeners(stop.signal, 'abort')).toEqual([])
  const waiting = unlessAborted(new Promise(() => {}), stop.signal)
  stop.abort(new Error('cancelled'))
  await expect(waiting).rejects.toThrow('cancelled')
  await expect(unlessAborted(new Promise(() => {}), stop.signal)).rejects.toThrow('cancelled')
})
