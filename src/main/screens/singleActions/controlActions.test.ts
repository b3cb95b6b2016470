/*
 * Sends requests to the control handlers as the window would, and checks the answers together with
 * what is left in storage, in the audit and in the registration of Escape. It covers tasks with
 * steps, recordings on disk, and single actions that are refused, wait for approval or fail.
 * Storage lasts for the whole run, so the tests make their own tasks and agents. Computer use is
 * switched on before each test, because one of them switches it off.
 */
import '../../frame/storage/testing.ts'

import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { globalShortcut } from '../../../../test/electron.ts'
import { request } from '../../../../test/request.ts'
import type { AppPermission, ControlRequest } from '../../../contract/index.ts'
import { setComputerUseEnabled } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID, WORKSPACE_PATH } from '../../frame/storage/index.ts'
import { createAgent, updateAgent } from '../../records/agents/index.ts'
import { registerControlHandlers } from './index.ts'

registerControlHandlers()
beforeEach(() => setComputerUseEnabled(true))

const STEPS = [{ name: 'open' }, { name: 'fill' }, { name: 'save' }]
const create = () => request('control:taskCreate', DEFAULT_WS_ID, 'ada', 'Fill in the form')

test('a control task goes through its steps, and each of its states allows only some changes', async () => {
  const { id } = await create()
  // A change that the state doesn't allow is no error: the answer is the task as it was.
  expect(await request('control:taskAdvance', id, 'too early')).toMatchObject({
    status: 'planning',
    steps: [],
  })
  expect(await request('control:taskStart', id, STEPS)).toMatchObject({ status: 'running', currentStep: 0 })
  // A second start is ignored while the task runs, so the empty list doesn't replace its steps.
  expect(await request('control:taskStart', id, [])).toMatchObject({ steps: STEPS })
  await request('control:taskPause', id)
  expect(await request('control:taskAdvance', id, 'resting')).toMatchObject({ currentStep: 0 })
  await request('control:taskResume', id)
  // Three outcomes for three steps: the last one also ends the task, with `currentStep` at 3, one
  // past the last index.
  for (const outcome of ['opened', 'filled', 'saved']) await request('control:taskAdvance', id, outcome)
  // An ended task can't be aborted any more, so it stays `done` and gets no error.
  const done = await request('control:taskAbort', id, 'too late')
  expect(done).toMatchObject({ status: 'done', currentStep: 3, error: null })
  expect(done?.steps.map(({ outcome }) => outcome)).toEqual(['opened', 'filled', 'saved'])
  expect(await request('control:taskComplete', 'nobody')).toBeNull()
})

test('Escape ends what runs, and is free for other applications otherwise', async () => {
  const [first, second] = [await create(), await create()]
  const status = async (id: string) => (await request('control:taskGet', id))?.status
  // Tasks that are only planned don't claim the key. This also relies on the test before having
  // ended its own task.
  expect(globalShortcut.isRegistered('Escape')).toBe(false)
  await request('control:taskStart', first.id, STEPS)
  await request('control:taskStart', second.id, STEPS)
  await request('control:taskPause', second.id)
  // The second task rests, but the first still runs, and one running task is enough to hold the
  // key.
  expect(globalShortcut.isRegistered('Escape')).toBe(true)
  globalShortcut.press('Escape')
  expect(await request('control:taskGet', first.id)).toMatchObject({
    status: 'aborted',
    error: 'Halted by user (Escape)',
  })
  expect(await status(second.id)).toBe('paused')
  expect(globalShortcut.isRegistered('Escape')).toBe(false)
})

const FOLDER = join(WORKSPACE_PATH, 'control-recordings')
const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString()

/**
 * Stores a recording that began some days ago, and creates its pictures as empty files. Without
 * `screenshots` the field is missing from the JSON altogether, since `JSON.stringify` leaves out
 * what is undefined.
 */
function write(id: string, days: number, screenshots?: readonly string[]) {
  mkdirSync(join(FOLDER, 'cu'), { recursive: true })
  for (const picture of screenshots ?? []) writeFileSync(picture, '')
  writeFileSync(join(FOLDER, `${id}.json`), JSON.stringify({ startedAt: daysAgo(days), screenshots }))
}

test('recordings go when they are older than wanted, with their own pictures only', async () => {
  const own = join(FOLDER, 'cu', 'shot.png')
  const elsewhere = join(WORKSPACE_PATH, 'shot.png')
  write('old', 8, [own, elsewhere])
  write('odd', 8)
  write('recent', 6, [])
  writeFileSync(join(FOLDER, 'damaged.json'), '{')
  await request('control:recordingPurge')
  const ids = async () => (await request('control:recordingList')).map(({ sessionId }) => sessionId)
  // `old` and `odd` are both 8 days old, but only the one with a list of pictures was purged. The
  // damaged file is left out of the list without making it fail, and the newest comes first.
  expect(await ids()).toEqual(['recent', 'odd'])
  // The recording names both pictures, but only the one within the folder of recordings is deleted
  // with it.
  expect([own, elsewhere].map(path => existsSync(path))).toEqual([false, true])
  expect(await request('control:recordingGet', '../recent')).toBeNull()

  // With 5 days, the recording of 6 days goes too, without another request to purge.
  await request('control:setConfig', { retentionDays: 5 })
  expect(await ids()).toEqual(['odd'])
  await request('control:recordingDelete', ['odd', '../../duvevov'])
  expect(await ids()).toEqual([])
})

/**
 * Makes a request from a new agent with one permission for `notes`: full access with approval,
 * unless `access` says otherwise. A new agent each time keeps a changed permission from reaching
 * other tests.
 */
function asked(actionType: string, access: Partial<AppPermission> = {}, params = {}): ControlRequest {
  const permission = { bundleId: 'notes', accessLevel: 'full', requiresApproval: true, ...access }
  const { id: agentId } = createAgent({
    workspaceId: DEFAULT_WS_ID,
    name: 'Ada',
    icon: '',
    color: '',
    appPermissions: [permission as AppPermission],
  })
  return { agentId, workspaceId: DEFAULT_WS_ID, actionType, target: 'notes', params }
}

const audited = async (id: string) =>
  (await request('control:audit', DEFAULT_WS_ID)).find(row => row.id === id)

test('an action waits for its approval, which counts once and for what was stored', async () => {
  // The parameter names another application than the target. Only the stored `activate` fails over
  // that, so the error shows later which action was run.
  const action = asked('activate', {}, { appId: 'bank' })
  const { auditId } = await request('control:execute', action)
  expect(await audited(auditId)).toMatchObject({ outcome: 'approval_pending', approved_by_user: null })
  setComputerUseEnabled(false)
  // This refusal doesn't use up the request: once computer use is on again, it can still be
  // approved.
  expect(await request('control:approve', action, auditId)).toMatchObject({ outcome: 'blocked' })
  setComputerUseEnabled(true)

  // Both approvals are sent before either is answered, and only the first may run the action. They
  // claim the type `format`, yet the error is that of `activate`, so the stored action counts and
  // not the one sent along.
  const approvals = [1, 2].map(() => request('control:approve', { ...action, actionType: 'format' }, auditId))
  expect(await Promise.all(approvals)).toMatchObject([
    { reason: "Approved execution failed: Only 'notes' may be used with this permission, not 'bank'." },
    { reason: 'This action doesn’t wait for approval, so nothing was done.' },
  ])
  await request('control:decline', auditId)
  expect(await audited(auditId)).toMatchObject({ outcome: 'declined', approved_by_user: 0, result: null })
})

test('an action that waits does not outlive the access of its agent', async () => {
  const action = asked('format')
  const { auditId } = await request('control:execute', action)
  // Access is taken away between request and approval. It is checked again on approval, and the
  // row goes on waiting as nothing was run.
  updateAgent(action.agentId, { appPermissions: [] })
  expect(await request('control:approve', action, auditId)).toMatchObject({
    outcome: 'blocked',
    reason: expect.stringMatching(/^Agent 'Ada' has no permission .* Nothing was done/),
  })
  expect(await audited(auditId)).toMatchObject({ outcome: 'approval_pending' })
})

test('who may only look does nothing else, and what fails is on record', async () => {
  const reader = { accessLevel: 'read', requiresApproval: false } as const
  expect(await request('control:execute', asked('click', reader))).toMatchObject({
    outcome: 'blocked',
    reason: expect.stringContaining('an agent only looks'),
  })
  // Needs no approval, so it runs at once. `runOnDesktop` refuses the unknown type before it takes
  // the pointer or brings anything to the front.
  const unknown = await request('control:execute', asked('format', { requiresApproval: false }))
  expect(unknown).toMatchObject({ reason: 'Execution failed: Unknown desktop action: format' })
  expect(await audited(unknown.auditId)).toMatchObject({ outcome: 'error:Unknown desktop action: format' })
})
