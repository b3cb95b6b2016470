import '../storage/testing.ts'

import { expect, test } from 'vitest'
import { addEvent, clearEvents, listEvents } from './index.ts'

const WS = 'ws-default'

test('the log answers its newest events first, 200 unless told otherwise', () => {
  const written = Array.from({ length: 205 }, (_, key) =>
    addEvent({ workspaceId: WS, type: 'MemorySet', payload: { key } }),
  ).reverse()
  expect(listEvents(WS)).toEqual(written.slice(0, 200))
  expect(listEvents(WS, 3)).toEqual(written.slice(0, 3))
  clearEvents(WS)
  expect(listEvents(WS)).toEqual([])
})
