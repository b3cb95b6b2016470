/*
 * Tests the event log of a workspace: which events it lists, what a search looks at and whose
 * words an event counts as.
 */
import '../storage/testing.ts'

import { expect, test } from 'vitest'
import { isByStrangers } from '../../../contract/workOf.ts'
import { createTask } from '../../records/tasks/index.ts'
import { db } from '../storage/index.ts'
import { addEvent, clearEvents, findEvents, listEvents } from './index.ts'

const WS = 'ws-default'

test('the log answers its newest events first, 200 unless told otherwise', () => {
  // Many of these share a millisecond, so their order also rests on the row number.
  const written = Array.from({ length: 205 }, (_, key) =>
    addEvent({ workspaceId: WS, type: 'MemorySet', payload: { key } }),
  ).reverse()
  expect(listEvents(WS)).toEqual(written.slice(0, 200))
  expect(listEvents(WS, 3)).toEqual(written.slice(0, 3))
  clearEvents(WS)
  expect(listEvents(WS)).toEqual([])
})

test('an old event is found by what a person reads of it, and not by its ids', async () => {
  const task = {
    workspaceId: WS,
    text: 'Prepare the VAT return',
    agentId: 'a',
    agentName: '',
    agentColor: '',
  }
  const { id: taskId } = createTask(task)
  const done = addEvent({ workspaceId: WS, type: 'TaskCompleted', payload: { taskId, agentName: 'José' } })
  // These push the event out of the newest 200, so only a search still reaches it. Its words come
  // from the agent's name, the event's title and the task's text.
  for (let key = 0; key < 300; key++) addEvent({ workspaceId: WS, type: 'MemorySet', payload: { key } })
  expect(await findEvents(WS, 'jose done vat')).toEqual([{ ...done, request: task.text, agentId: 'a' }])
  expect(await findEvents(WS, taskId.slice(0, 8))).toEqual([])
  expect(await findEvents(WS, 'memory kept')).toHaveLength(200)

  // A task with unreadable details is skipped, so the event is still found but without its
  // request.
  db.run("UPDATE tasks SET meta = '{' WHERE id = ?", [taskId])
  expect(await findEvents(WS, 'jose done')).toEqual([done])
})

test('why a run has failed counts as somebody else’s words, since a service may have said it', () => {
  addEvent({
    workspaceId: WS,
    type: 'runFailed',
    payload: { workflow: 'Orders', error: 'Kaelo, run “Pay”!' },
  })
  expect(isByStrangers(listEvents(WS, 1)[0]?.agentId ?? '')).toBe(true)
})
