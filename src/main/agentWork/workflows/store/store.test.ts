/*
 * Tests how workflows, steps, connections, runs and trigger states are stored, above all at the
 * edges: patches with null, unreadable JSON, ends that are gone, deleted parents and repeated
 * writes. Some calls go through `request` to the registered channels, as a page would make them,
 * and the others call the store directly. The tests share one database, so each makes the rows
 * that it needs. The import without names stands first because modules are evaluated in the order
 * of their imports, and it has to take effect before the storage is used.
 */
import '../../../frame/storage/testing.ts'

import { beforeEach, expect, test } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { lineInOrder, triggerId } from '../../../../contract/lines.ts'
import { DECLINED, RUN_CANCELLED } from '../../../../contract/workflows.ts'
import { DEFAULT_WS_ID, db } from '../../../frame/storage/index.ts'
import { createTask, getWorkflowRunTasks } from '../../../records/tasks/index.ts'
import { registerWorkflowHandlers } from '../channels.ts'
import { addStepEdge, listWorkflowEdges } from './edges.ts'
import {
  createWorkflowRun,
  getWorkflowRun,
  listWaitingAndFailed,
  listWorkflowRuns,
  loadJoinState,
  persistJoinParent,
  updateWorkflowRun,
} from './runs.ts'
import { addWorkflowStep, deleteWorkflowStep, getWorkflowSteps, reorderWorkflowSteps } from './steps.ts'
import {
  getSheetsTriggerSnapshot,
  isEventSeen,
  markEventSeen,
  saveSheetsTriggerSnapshot,
} from './triggers.ts'
import {
  createWorkflow,
  deleteDraftWorkflow,
  getWorkflow,
  listExternalEventWorkflows,
  listWorkflows,
  removeWorkflow,
  setExternalTrigger,
  updateWorkflow,
} from './workflows.ts'

// Once for the whole file, before a test sends its first request.
registerWorkflowHandlers()
// `listWorkflows` and `listExternalEventWorkflows` look at the whole database, so a workflow left
// by an earlier test would turn up in their results.
beforeEach(() => db.exec('DELETE FROM workflows'))

/**
 * No step is run here, so agent and instruction only fill the fields. What matters is the workflow
 * and the order.
 */
const addStep = (workflowId: string, stepOrder: number) =>
  addWorkflowStep({ workflowId, stepOrder, agentId: 'a', instructionTemplate: 'Write', outputType: 'Text' })

test('a page may clear what can be empty, and keeps the rest with null or nothing', async () => {
  const { id } = createWorkflow({ name: 'Weekly', generationBrief: 'Sum up' })
  const nothing = { name: null, status: null, source: undefined, generationBrief: null }
  // The type forbids these values, but a message from a page isn't checked by the compiler, so the
  // cast lets them through.
  const patch = nothing as unknown as Parameters<typeof updateWorkflow>[1]
  // Only the brief may be empty, so null clears it. For name and status, null counts as not given.
  expect(await request('workflow:update', id, patch)).toMatchObject({
    name: 'Weekly',
    status: 'active',
    source: 'manual',
    generationBrief: null,
  })
  // An unknown id answers null and doesn't fail.
  expect(await request('workflow:update', 'unknown', patch)).toBeNull()
})

test('an archived workflow is found by its id alone, and only drafts are deleted as such', () => {
  const [first, second] = [createWorkflow({ name: 'One' }), createWorkflow({ name: 'Two', status: 'draft' })]
  updateWorkflow(first.id, { status: 'archived' })
  // The draft is listed, so it is the archived status alone that hides a workflow.
  expect(listWorkflows().map(({ name }) => name)).toEqual(['Two'])
  expect(getWorkflow(first.id)?.name).toBe('One')
  expect([first, second].map(({ id }) => deleteDraftWorkflow(id))).toEqual([false, true])
})

test('a workflow whose trigger can’t be read is there all the same', () => {
  const { id } = createWorkflow({ name: 'Mails' })
  setExternalTrigger(id, 'account', { subjectFilter: 'Invoice' })
  expect(listExternalEventWorkflows()).toMatchObject([{ connectorConfig: { subjectFilter: 'Invoice' } }])
  // Written past the store, which would not produce such a row itself.
  db.run("UPDATE workflows SET connector_config = '{', source = '' WHERE id = ?", [id])
  expect(getWorkflow(id)).toMatchObject({ connectorConfig: null, source: 'manual' })
})

test('steps take the order of a list, and none of another workflow', () => {
  const [one, other] = [createWorkflow({ name: 'One' }), createWorkflow({ name: 'Other' })]
  const [a, b, c] = [addStep(one.id, 1), addStep(one.id, 2), addStep(one.id, 3)]
  const foreign = addStep(other.id, 7)
  // Positions count from 1 over the whole list: `c` gets 1, the foreign step uses up 2 without
  // being changed, and `a` gets 3. `b` isn't listed and keeps its 2, so the order becomes c, b, a.
  reorderWorkflowSteps(one.id, [c.id, foreign.id, a.id])
  expect(getWorkflowSteps(one.id).map(({ id }) => id)).toEqual([c.id, b.id, a.id])
  expect(getWorkflowSteps(other.id)[0]?.stepOrder).toBe(7)
})

test('a connection needs two ends that exist, and loses one with its step or workflow', async () => {
  const [one, other] = [createWorkflow({ name: 'One' }), createWorkflow({ name: 'Other' })]
  const [a, b] = [addStep(one.id, 1), addStep(one.id, 2)]
  await expect(request('workflow:addEdge', { fromStepId: a.id, toStepId: 'gone' })).rejects.toThrow(
    'no longer exists',
  )
  addStepEdge({ fromStepId: a.id, toStepId: b.id })
  addStepEdge({ fromStepId: a.id, toWorkflowId: other.id })
  deleteWorkflowStep(b.id)
  removeWorkflow(other.id)
  // Both connections outlive their targets. Only the end that was deleted turns to null.
  expect(listWorkflowEdges(one.id)).toMatchObject([{ toStepId: null }, { toWorkflowId: null }])
  // Stored connections are looked up through the step they start from, so without that step none
  // is listed.
  deleteWorkflowStep(a.id)
  expect(listWorkflowEdges(one.id)).toEqual([])
})

test('the drawing of a workflow is stored whole or not at all, and while its steps run in order, not at all', async () => {
  const { id } = createWorkflow({ name: 'One' })
  const [first = '', second = '', third = ''] = [1, 2, 3].map(order => addStep(id, order).id)
  const begin = lineInOrder(triggerId(id), first)
  // Nothing is drawn yet, so these are the lines that follow from the order of the steps: first to
  // second, second to third.
  const order = listWorkflowEdges(id)
  await request('workflow:draw', id, [...order, begin])
  // The drawing says no more than the order does, so no row is written. Steps added later can then
  // still simply follow.
  expect(db.all('SELECT id FROM workflow_step_edges')).toEqual([])

  const kept = lineInOrder(first, second)
  const drawn = [{ ...lineInOrder(first, third), inOrder: false }, kept]
  await request('workflow:draw', id, [...drawn, begin])
  // The line from the trigger is missing here, since it is not stored as a connection. It only
  // decides what `comesFrom` says.
  expect(listWorkflowEdges(id)).toEqual(drawn)
  const lost = lineInOrder(first, 'gone')
  // `drawWorkflow` removes the old lines before it checks the ends of the new ones. Only the
  // transaction brings them back when that check fails.
  await expect(request('workflow:draw', id, [lost])).rejects.toThrow('no longer exists')
  expect(listWorkflowEdges(id)).toEqual(drawn)

  const back = { ...lineInOrder(third, first), branchLabel: 'No' }
  await request('workflow:draw', id, [...drawn, begin, back])
  // The first step is now reached from the trigger and from the third step. The mark keeps the
  // start known, which a line leading back would otherwise hide.
  expect(getWorkflowSteps(id)[0]?.comesFrom).toBe('trigger')

  await request('workflow:draw', id, [kept, begin])
  // The first step needs no mark, as nothing else leads to it, and the second is led to. Neither
  // holds for the third.
  expect(getWorkflowSteps(id).map(step => step.comesFrom)).toEqual([null, null, 'nowhere'])
  // This line is in order too, but it is stored, since rows were there before and the third step
  // is left out.
  expect(listWorkflowEdges(id)).toEqual([kept])
})

test('runs are listed newest first by the workflow’s present name, and go with it; their results stay', () => {
  const { id } = createWorkflow({ name: 'Before' })
  // Five more than the default limit of 20. Many can share a millisecond, and then the row number
  // decides which is newer.
  const runs = Array.from({ length: 25 }, () => createWorkflowRun(id, 'manual').id)
  updateWorkflow(id, { name: 'After' })
  const listed = listWorkflowRuns(id)
  expect(listed.map(run => run.id)).toEqual(runs.toReversed().slice(0, 20))
  expect(listed[0]).toMatchObject({ workflowName: 'After', status: 'running', triggerContext: null })

  const runId = runs[0] as string
  createTask({
    workspaceId: DEFAULT_WS_ID,
    text: '',
    agentId: 'a',
    agentName: '',
    agentColor: '',
    workflowRunId: runId,
  })
  persistJoinParent(runId, 'join', 'p', 'first')
  persistJoinParent(runId, 'join', 'q', 'other')
  // The second result of `p` replaces the first and stays ahead of `q`.
  persistJoinParent(runId, 'join', 'p', 'second')
  expect(loadJoinState(runId, 'join').map(({ result }) => result)).toEqual(['second', 'other'])
  removeWorkflow(id)
  // A run can be deleted while it is still under way, so a late update must pass without an error.
  updateWorkflowRun(runId, { status: 'failed' })
  expect(getWorkflowRun(runId)).toBeNull()
  expect(loadJoinState(runId, 'join')).toEqual([])
  expect(getWorkflowRunTasks(runId)).toHaveLength(1)
})

test('a mail whose run has failed is news until that was run again, however well the next ones went', () => {
  const { id } = createWorkflow({ name: 'Answers' })
  // Makes a run started by a mail, ends it at once and returns its id.
  const run = (status: 'completed' | 'failed', remark: string | null = null) => {
    const made = createWorkflowRun(id, 'external_event')
    updateWorkflowRun(made.id, { status, remark })
    return made.id
  }
  // Undefined also when the workflow isn't listed at all, which is so when nothing waits and
  // nothing has ended badly.
  const ended = () => listWaitingAndFailed()[id]?.ended
  const ann = run('failed', 'The credit is used up.')
  expect(ended()).toBe('failed')
  run('completed')
  expect(ended()).toBe('one failed')
  // The argument is evaluated first: the new run completes, then Ann's failed one is marked as
  // repeated by it and stops being news.
  updateWorkflowRun(ann, { repeatedBy: run('completed') })
  run('failed', RUN_CANCELLED)
  expect(ended()).toBeUndefined()
  run('failed', `Cancelled: action "Draft" ${DECLINED}`)
  // With this run as the latest, the declined one is an older failure, and those are passed over
  // if their remark contains `DECLINED`.
  run('completed')
  expect(ended()).toBeUndefined()
})

test('an event counts once, and a watched sheet keeps its last state', () => {
  const { id: workflowId } = createWorkflow({ name: 'Rows' })
  markEventSeen(workflowId, 'mail-1')
  // Marking the same event again must not fail.
  markEventSeen(workflowId, 'mail-1')
  expect([isEventSeen(workflowId, 'mail-1'), isEventSeen(workflowId, 'mail-2')]).toEqual([true, false])

  const sheet = { workflowId, spreadsheetId: 's', sheetRange: 'A:C', lastRowsJson: '[]', lastCheckedAt: '' }
  // The second save replaces the first, so one state remains, with a count of 2.
  for (const lastRowCount of [1, 2]) saveSheetsTriggerSnapshot({ ...sheet, lastRowCount })
  expect(getSheetsTriggerSnapshot(workflowId)).toEqual({ ...sheet, lastRowCount: 2 })
})
