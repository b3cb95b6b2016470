/*
 * Runs the task records and their screenshots against a real database and real files. The tests
 * share both, so rows that one leaves behind are still there for the next, and each uses task ids
 * of its own. The last test damages a table and has to stay last. Ending a task doesn't wait for
 * its screenshots to be settled, which is why some expectations poll.
 */
import '../../frame/storage/testing.ts'

import { existsSync, readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { setControlConfig } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID, db, followWorkspace } from '../../frame/storage/index.ts'
import { getRecordingSession } from '../singleActions/index.ts'
import { saveScreenshot, settleRecordings } from './recording.ts'
import {
  cuUnavailableReason,
  finalizeCuTask,
  insertCuIteration,
  insertCuTask,
  type OrphanedCuTask,
  runCuSelfCheck,
  updateCuIteration,
} from './store.ts'

const TOTALS = { iterations: 1, tokensIn: 900, tokensOut: 40 }

function begin(id: string): void {
  insertCuTask({
    ...{ id, workspaceId: DEFAULT_WS_ID, agentId: 'kaelo', goal: 'Fill in the form', targetApp: 'stockroom' },
    ...{ tier: 1, model: 'Claude Sonnet 5', mode: 'supervised', sessionId: 'chat-1' },
  })
}
/**
 * The number 7 on a task's only step shows later whether a count or the highest number is
 * reported.
 */
const step = (taskId: string, screenshotPath: string | null = null) =>
  insertCuIteration({
    ...{
      taskId,
      iterationN: 7,
      screenshotPath,
      actionType: 'type',
      actionParams: { type: 'type', text: 'Ada' },
    },
    ...{ outcome: 'dispatching', latencyMs: 0, tokensIn: 900, tokensOut: 40 },
  })
const row = (table: string, id: string) => db.get(`SELECT * FROM ${table} WHERE id = ?`, [id])
/**
 * The content is plain text, so a test can read the file back and see that the base64 was decoded.
 */
const picture = (id: string) => saveScreenshot(id, 7, Buffer.from('picture').toString('base64'))

test('a step is on record before it is done, and gets its outcome after', () => {
  begin('steps')
  const id = step('steps')
  updateCuIteration(id, { outcome: 'dispatched', guardrailEvents: ['dispatched'], latencyMs: 12 })
  // The typed 'Ada' is missing from the stored parameters because text is dropped when they are
  // written. A context that wasn't given is stored as the JSON word null, a missing batch as a
  // database null.
  expect(row('computer_use_iterations', id)).toMatchObject({
    ...{ outcome: 'dispatched', guardrail_events_json: '["dispatched"]', latency_ms: 12, batch_id: null },
    ...{ action_params_json: '{"type":"type"}', ax_context_json: 'null' },
  })
  // A step can't be recorded for a task that has no row.
  expect(() => step('nobody')).toThrow(/FOREIGN KEY/)
})

test('a task that a crash cut off is closed at the next start, and told of once', () => {
  begin('cut-off')
  step('cut-off')
  begin('ended')
  finalizeCuTask('ended', 'DONE', TOTALS, 'SATISFIED')
  const told: OrphanedCuTask[] = []
  // The first round gives the open task an end, so the second no longer finds it, and it is told
  // of once.
  for (let starts = 0; starts < 2; starts++) {
    expect(runCuSelfCheck(orphan => told.push(orphan)).every(({ ok }) => ok)).toBe(true)
  }
  // The task of the test before was never ended and is closed here too, so it is filtered out. The
  // 7 is the highest step number, not the count of rows, which is 1.
  expect(told.filter(({ id }) => id !== 'steps')).toMatchObject([
    { id: 'cut-off', sessionId: 'chat-1', iterations: 7 },
  ])
  expect(row('computer_use_tasks', 'cut-off')).toMatchObject({ terminal_state: 'ORPHANED' })
  expect(row('computer_use_tasks', 'ended')).toMatchObject({ terminal_state: 'DONE', tokens_in: 900 })
})

test('screenshots outlive their task only as a recording that the user wants', async () => {
  begin('unrecorded')
  const gone = picture('unrecorded')
  const id = step('unrecorded', gone)
  expect(readFileSync(gone, 'utf8')).toBe('picture')
  finalizeCuTask('unrecorded', 'STOPPED', TOTALS)
  // The file goes first and the path in the row is cleared after it, so each has its own poll.
  await expect.poll(() => existsSync(gone)).toBe(false)
  await expect.poll(() => row('computer_use_iterations', id)).toMatchObject({ screenshot_path: null })

  setControlConfig({ recordingMode: 'screenshots' })
  begin('recorded')
  const kept = picture('recorded')
  finalizeCuTask('recorded', 'DONE', TOTALS)
  await expect.poll(() => getRecordingSession('recorded')).not.toBeNull()

  setControlConfig({ recordingMode: 'off' })
  // This id has no row in the task table. Without start and end times no recording can be made of
  // it, so its folder is deleted.
  const left = picture('left-by-a-crash')
  await settleRecordings()
  // The finished recording stays although the mode is now 'off': a task that already has a
  // recording is passed over.
  expect([kept, left].map(path => existsSync(path))).toEqual([true, false])
  expect(await getRecordingSession('recorded')).toMatchObject({
    screenshots: [kept],
    endedAt: expect.any(String),
  })
})

test('the path of a screenshot follows a workspace that was moved', () => {
  begin('moved')
  const here = picture('moved')
  // Turns the real path into one from a Windows folder that doesn't exist here: all before
  // 'workspace' is replaced and the slashes are turned round. Following the workspace has to undo
  // both.
  const id = step(
    'moved',
    here.replace(/^.*(?=workspace.control-recordings)/, 'C:\\Old\\').replaceAll('/', '\\'),
  )
  followWorkspace()
  expect(row('computer_use_iterations', id)).toMatchObject({ screenshot_path: here })
})

test('without one of its tables, computer use is unavailable, and says why', () => {
  // Only the statement that inserts a step names this column, so the other three still prepare.
  db.exec('ALTER TABLE computer_use_iterations DROP COLUMN batch_id')
  // With a failed statement the check returns before it closes open tasks, so the callback has
  // nothing to do here.
  const failed = runCuSelfCheck(vi.fn()).filter(({ ok }) => !ok)
  expect(failed.map(({ name }) => name)).toEqual(['insertCuIteration'])
  expect(cuUnavailableReason()).toMatch(/ 1 database statement.*insertCuIteration: .*batch_id/)
})
