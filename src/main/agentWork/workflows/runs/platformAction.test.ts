/*
 * Runs whole workflows against test versions of Google and of a model server, and checks what ends
 * up in sheets, documents and mails and what the user is asked or told. Most tests queue the
 * model's answers first, trigger a workflow, and then poll tasks or runs until they reach a
 * status, because runs go on in the background. The request handlers and one Google connection are
 * set up once while the module loads and are shared from then on. The sheet, the default model
 * answer and the reply of the dialog are put back before each test. The list of written mails
 * isn't, so tests that depend on it being empty have to see to that themselves.
 */
import { google, vendors } from '../../../../../test/outside.ts'
import '../../../frame/storage/testing.ts'

import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../../test/request.ts'
import type { BoxQuestion, TrustMode } from '../../../../contract/index.ts'
import { db, DEFAULT_WS_ID as workspaceId } from '../../../frame/storage/index.ts'
import { setProviders } from '../../../models/asking/testing.ts'
import { createAgent } from '../../../records/agents/index.ts'
import { registerApprovalHandlers } from '../../../records/approvals/index.ts'
import { getTask, getWorkflowRunTasks } from '../../../records/tasks/index.ts'
import { setTrustMode } from '../../../records/trust/index.ts'
import { registerConnectionHandlers } from '../../../services/connections/index.ts'
import { registerWorkflowHandlers } from '../channels.ts'
import { addStepEdge } from '../store/edges.ts'
import { listWorkflowRuns } from '../store/runs.ts'
import { addWorkflowStep, getWorkflowSteps } from '../store/steps.ts'
import { createWorkflow } from '../store/workflows.ts'
import { liveRuns } from './live.ts'
import { rehydrateActiveRuns, triggerWorkflow } from './run.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the function that its factory uses must be hoisted
 * too. By default the user refuses whatever the dialog asks.
 */
const ask = vi.hoisted(() => vi.fn(async (_question: BoxQuestion) => ({ isAgreed: false, isTicked: false })))
vi.mock(import('../../../frame/window/index.ts'), async original => ({
  ...(await original()),
  askInBox: ask,
}))

// The handlers have to be in place before the `platform:add` request below, which is already sent
// while the module loads.
registerApprovalHandlers()
registerConnectionHandlers()
registerWorkflowHandlers()
afterAll(vendors.stop)

const names = { platformId: 'google_workspace', platformName: 'Google', platformIcon: '', alias: 'Mine' }
/**
 * The secrets travel apart from the input, as the last argument. The token covers Sheets, Drive
 * and Gmail and lasts for an hour, so that one connection serves both the sheet and the mail
 * tests.
 */
const added = await request(
  'platform:add',
  { workspaceId, category: 'productivity', authType: 'api_key', ...names },
  undefined,
  {
    accessToken: google.issue([
      'https://www.googleapis.com/auth/spreadsheets',
      'https://www.googleapis.com/auth/drive',
      'https://mail.google.com/',
    ]),
    expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
  },
)
const platformCredentialId = added.success ? added.credential.id : ''
const SHEET = 'the-expenses-of-the-user-2026'
/**
 * Index 1 is the second row, below the headings. The range B2 is therefore the second value in it,
 * the “60”.
 */
const lamp = () => google.spreadsheets.get(SHEET)?.Tabelle1?.[1]

/**
 * What the model says when it picks a tool: JSON with the name of the tool and its input.
 */
const taking = (tool: string, input = {}) => JSON.stringify({ tool, input })

/**
 * The second answer names the writing tool without any input. The range B2 and the 80 that the
 * tests look for come only from the third one, so a run has to get through all three before it can
 * show its question.
 */
const readsThenWrites = () =>
  vendors.ollama.next(
    taking('spreadsheets.values.get', { spreadsheetId: SHEET }),
    taking('spreadsheets.values.update'),
    taking('spreadsheets.values.update', { spreadsheetId: SHEET, range: 'B2', values: [[80]] }),
  )

/**
 * The field of the question that shows the change: 80 is what would be written, 60 is what
 * `beforeEach` has put into the sheet. Whoever changes the amount there has to change it here.
 */
const OVERWRITTEN = { label: 'values[1]', value: '80', present: '60' }

/** Starts a run that waits for approval of what it will write into the table. */
async function startWaiting(trust: TrustMode = 'autonomous', prepare = readsThenWrites) {
  const { id: agentId } = createAgent({ workspaceId, name: 'Mira', icon: '', color: '' })
  // With the default, an autonomous agent, the wait comes from the overwriting itself and not from
  // supervision of the agent.
  setTrustMode(agentId, trust)
  const { id: workflowId } = createWorkflow({ name: 'Prices' })
  const stepConfig = { platformId: 'google_sheets', platformCredentialId }
  const step = { workflowId, agentId, instructionTemplate: 'The lamp has cost 80' }
  const first = addWorkflowStep({ ...step, stepOrder: 1, outputType: 'PlatformAction', stepConfig })
  const second = addWorkflowStep({
    ...step,
    stepOrder: 2,
    outputType: 'Text',
    instructionTemplate: 'Praise it',
  })
  // Without this line the second step wouldn't hang on the first, and its status couldn't show
  // whether the run has gone on after the answer.
  addStepEdge({ fromStepId: first.id, toStepId: second.id })
  // The answers must be queued before the trigger, or the run could get the default “Said”
  // instead.
  prepare()
  const started = triggerWorkflow(workflowId, 'manual')
  const runId = started.ok ? started.runId : ''
  const statuses = () => getWorkflowRunTasks(runId).map(({ status }) => status)
  // One status, although there are two steps: the second step has no task until the first is
  // settled. Tests later see the list grow, for example to `['done', 'done']`.
  await vi.waitFor(() => expect(statuses()).toEqual(['paused_approval']), 20_000)
  return { taskId: getWorkflowRunTasks(runId)[0]?.id ?? '', statuses }
}

// Earlier tests leave an 80 in the sheet or a dialog that agrees, so both are set anew. “Said”
// answers every question for which nothing is queued, such as that of the step “Praise it”.
beforeEach(() => {
  ask.mockResolvedValue({ isAgreed: false, isTicked: false })
  setProviders({ vendor: 'ollama', baseUrl: vendors.ollama.baseUrl })
  vendors.ollama.always('Said')
  google.files.set(SHEET, { name: 'Expenses' })
  google.spreadsheets.set(SHEET, {
    Tabelle1: [
      ['What', 'Amount'],
      ['Lamp', '60'],
    ],
  })
})

test('a change that follows from reading waits in Approvals, and is made after a restart once it is approved', async () => {
  const { taskId, statuses } = await startWaiting()
  expect(lamp()).toEqual(['Lamp', '60'])
  expect(await request('approvals:list', true)).toMatchObject([
    {
      entity_id: taskId,
      summary: 'Workflow "Prices" — Mira is about to run “Overwrite cells of a sheet” on “Expenses, B2”',
      question: { fields: [{ label: 'spreadsheet' }, { label: 'range' }, OVERWRITTEN] },
    },
  ])
  // Acts out the restart: what was in memory is dropped, and the runs are built again from the
  // database.
  liveRuns.clear()
  rehydrateActiveRuns()
  // Counted before the approval, so that the slice below holds only later questions. The second
  // step still asks the model, which is why the test looks for the name of the tool instead of
  // expecting no question at all.
  const asked = vendors.ollama.asked.length
  expect(await request('workflow:approve', taskId)).toBe(true)
  await vi.waitFor(() => expect(statuses()).toEqual(['done', 'done']), 20_000)
  expect(lamp()).toEqual(['Lamp', '80'])
  // Exactly the approved action is carried out, without asking the model again.
  const since = JSON.stringify(vendors.ollama.asked.slice(asked).map(({ body }) => body))
  expect(since).not.toContain('spreadsheets.values')
})

test('a change that an earlier version has asked about is made once it is approved', async () => {
  const { taskId, statuses } = await startWaiting()
  const stored = 'a90b299feff2e1d16f2b44cb484b97563f50208d37085163f5b584bb3586a61b'
  // Changes a single key in the stored task and leaves the rest of what was paused as it is. If
  // the approval didn't accept this value, the step would ask again and never come to “done”.
  db.run("UPDATE tasks SET meta = json_set(meta, '$.paused.settled.overwrites', ?) WHERE id = ?", [
    stored,
    taskId,
  ])
  await request('workflow:approve', taskId)
  await vi.waitFor(() => expect(statuses()).toEqual(['done', 'done']), 20_000)
  expect(lamp()).toEqual(['Lamp', '80'])
})

test('a change that isn’t shown any more, since its step was corrected, is asked about again', async () => {
  const { taskId, statuses } = await startWaiting()
  const asked = () => getTask(taskId)?.meta.asks
  const stepId = getTask(taskId)?.meta.step?.id ?? ''
  // Each round differs from what is stored, so each one clears the question, even though the
  // second returns to the very text with which the run began. The same wording doesn't bring the
  // old question back.
  for (const instructionTemplate of ['The lamp has cost 90', 'The lamp has cost 80']) {
    await request('workflow:updateStep', stepId, { instructionTemplate })
  }
  expect(asked()).toBeUndefined()
  // With the question gone, approving only lets the step work out its change afresh. It asks the
  // model again and needs new answers for that.
  readsThenWrites()
  await request('workflow:approve', taskId)
  await vi.waitFor(() => expect(asked()?.fields).toContainEqual(OVERWRITTEN), 20_000)
  // The approval was for a step without a known change, so it has written nothing: the first step
  // waits again and the lamp still costs 60.
  expect([statuses(), lamp()]).toEqual([['paused_approval'], ['Lamp', '60']])
})

test('a waiting change that is given to another agent is that one’s from then on', async () => {
  const { taskId } = await startWaiting()
  const { id: agentId } = createAgent({ workspaceId, name: 'Otto', icon: '', color: '' })
  await request('workflow:updateStep', getTask(taskId)?.meta.step?.id ?? '', { agentId })
  // Only the agent has changed, so `correct` keeps the question and replaces the name in its
  // title: “Mira is about to run” becomes “Otto is about to run”.
  expect(getTask(taskId)?.meta.asks?.title).toMatch(/^Otto is about to run “Overwrite cells of a sheet”/)
})

test('an agent under supervision asks once for a change, when it knows which', async () => {
  const cell = { spreadsheetId: SHEET, range: 'B2', values: [[80]] }
  const { taskId, statuses } = await startWaiting('supervised', () =>
    vendors.ollama.next(taking('spreadsheets.values.update', cell)),
  )
  // The first pause already shows the cell and its new value. There is no earlier one that merely
  // asks whether the step may begin.
  expect(getTask(taskId)?.meta.asks?.fields).toContainEqual(OVERWRITTEN)
  await request('workflow:approve', taskId)
  // One approval was enough for the first step. The pause that follows belongs to the second,
  // which has the same supervised agent.
  await vi.waitFor(() => expect(statuses()).toEqual(['done', 'paused_approval']), 20_000)
  expect(lamp()).toEqual(['Lamp', '80'])
})

test('a change that the user skips is not made, and the run goes on', async () => {
  const { taskId, statuses } = await startWaiting()
  await request('workflow:skip', taskId)
  // A skipped task ends as “cancelled”, but the step after it still runs.
  await vi.waitFor(() => expect(statuses()).toEqual(['cancelled', 'done']), 20_000)
  expect(lamp()).toEqual(['Lamp', '60'])
})

test('a step that would have asked says why it didn’t, where another one had failed by then', async () => {
  const { id: agentId } = createAgent({ workspaceId, name: 'Mira', icon: '', color: '' })
  setTrustMode(agentId, 'autonomous')
  const { id: workflowId } = createWorkflow({ name: 'Prices' })
  const step = {
    workflowId,
    agentId,
    outputType: 'PlatformAction',
    instructionTemplate: 'It has cost 80',
  } as const
  const stepConfig = { platformId: 'google_sheets', platformCredentialId }
  // The second step has an empty `stepConfig`, thus neither platform nor connection, and fails.
  // The third replaces the output type and keeps the shared instruction.
  const steps = [{ stepConfig }, { stepConfig: {} }, { outputType: 'Text' as const }]
  const [first, , last] = steps.map((each, at) => addWorkflowStep({ ...step, ...each, stepOrder: at + 1 }))
  // The line goes from the first step to the third and passes over the second, so the failing step
  // is not part of that path.
  addStepEdge({ fromStepId: first?.id ?? '', toStepId: last?.id })
  readsThenWrites()
  const started = triggerWorkflow(workflowId, 'manual')
  const task = () => getWorkflowRunTasks(started.ok ? started.runId : '')[0]
  await vi.waitFor(() => expect(task()?.status).toBe('cancelled'), 20_000)
  // The first step was cancelled before it could ask. Its error has to say so, and no question may
  // be left that nobody can answer any more.
  expect(task()).toMatchObject({ error: expect.stringContaining('about to ask you') })
  expect(task()?.meta.asks).toBeUndefined()
})

test.each([
  [
    'isn’t written into any more, and the step says so',
    true,
    'drive',
    'First\n',
    /Restore it there, or clear “Target/,
  ],
  ['goes on being written into where nobody may ask Drive', true, 'documents', 'First\nSecond\n', undefined],
  ['is written into again once it is restored', false, 'drive', 'First\nSecond\n', undefined],
])('a document that lies in the bin %s', async (_, trashed, scope, text, remark) => {
  // The token has just this one scope. With “documents” alone, Drive can't be asked whether the
  // file lies in the bin, which is what the second case is about.
  const secrets = {
    accessToken: google.issue([`https://www.googleapis.com/auth/${scope}`]),
    expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
  }
  const input = { workspaceId, category: 'productivity', authType: 'api_key', ...names } as const
  const account = await request('platform:add', input, undefined, secrets)
  const platformCredentialId = account.success ? account.credential.id : ''
  // The user agrees to whatever the dialog asks here, so that a refusal can't be why a text is
  // missing.
  ask.mockResolvedValue({ isAgreed: true, isTicked: false })
  const { id: agentId } = createAgent({ workspaceId, name: 'Mira', icon: '', color: '' })
  setTrustMode(agentId, 'autonomous')
  const { id: workflowId } = createWorkflow({ name: 'Diary' })
  const made = addWorkflowStep({
    workflowId,
    agentId,
    stepOrder: 1,
    instructionTemplate: 'Write it down',
    outputType: 'PlatformAction',
    stepConfig: { platformId: 'google_docs', platformCredentialId, capabilityId: 'documents.create' },
  })
  const run = async (context: string) => {
    triggerWorkflow(workflowId, 'external_event', context)
    await vi.waitFor(
      () => expect(listWorkflowRuns(workflowId, 1)[0]?.status).toMatch(/completed|failed/),
      20_000,
    )
    return listWorkflowRuns(workflowId, 1)[0]
  }
  await run('First')
  // The first run creates the document and may note it in the step as its target, so the step is
  // read again. The file is then entered under that id, in the bin or not, before the second run.
  const target = getWorkflowSteps(workflowId)[0]?.stepConfig?.targetResourceId ?? made.id
  google.files.set(target, { name: 'Diary', trashed })
  // A case without a remark expects `undefined`, so a `null` from the run is turned into that
  // first.
  expect((await run('Second'))?.remark ?? undefined).toEqual(remark && expect.stringMatching(remark))
  expect(google.documents.get(target)?.text.trimStart()).toBe(text)
})

const mail = (id: string, From: string) => ({
  id,
  payload: { headers: Object.entries({ Subject: 'Order', From }).map(([name, value]) => ({ name, value })) },
})
/**
 * The line with the message id matters: a test reads it back out of the question to the model to
 * learn which mail is to be answered.
 */
const contextOf = (id: string, from: string) =>
  `New email received:\nFrom: ${from}\nSubject: Order\nMessage ID: ${id}\n\nWhere is my lamp?`

/** Write → Friendly? → Picture → Draft it as a mail. Nobody is asked. */
async function answering(isSpared: boolean) {
  const { id: agentId } = createAgent({ workspaceId, name: 'Mira', icon: '', color: '' })
  setTrustMode(agentId, 'autonomous')
  const { id: workflowId } = createWorkflow({ name: 'Answers' })
  const step = { workflowId, agentId, outputType: 'Text', instructionTemplate: 'Write an answer' } as const
  const steps = [
    step,
    { ...step, nodeType: 'decision', outputType: 'None', instructionTemplate: 'Friendly?' } as const,
    {
      ...step,
      outputType: 'PlatformAction',
      instructionTemplate: 'Save it as a draft in reply',
      stepConfig: { platformId: 'gmail', platformCredentialId, capabilityId: 'create_draft' },
    } as const,
  ].map((each, at) => addWorkflowStep({ ...each, stepOrder: at + 1 }).id)
  addStepEdge({ fromStepId: steps[0] ?? '', toStepId: steps[1] })
  // Only “Yes” leads on to the mail. Another answer finds no line to the draft.
  addStepEdge({ fromStepId: steps[1] ?? '', toStepId: steps[2], branchLabel: 'Yes' })
  // Permissions from earlier tests would otherwise still count. The row below lets this connection
  // create drafts in workflows without asking.
  db.exec('DELETE FROM spared_actions')
  if (isSpared) {
    db.run(
      'INSERT INTO spared_actions (id, credential_id, platform_id, action, called, spared_at, in_workflows) VALUES (?, ?, ?, ?, ?, ?, 1)',
      [...['s1', platformCredentialId, 'gmail', 'create_draft', 'Draft', new Date().toISOString()]],
    )
  }
  return workflowId
}

test('of two customers with the same subject, each gets the answer, and nothing but that', async () => {
  const workflowId = await answering(true)
  google.mails.push(mail('18c2f3a4b5c6d701', 'finn@x.org'), mail('18c2f3a4b5c6d702', 'greta@x.org'))
  // The third answer is worked out from the question itself. It can only name the right mail if
  // the message id from the trigger has come through the two steps before.
  vendors.ollama.next('Finn, it comes today.', 'Yes', ({ body }) =>
    taking('create_draft', {
      body: '{{INPUT}}',
      replyToMessageId: /Message ID: (\w+)/.exec(JSON.stringify(body))?.[1],
    }),
  )
  triggerWorkflow(workflowId, 'external_event', contextOf('18c2f3a4b5c6d701', 'finn@x.org'))
  await vi.waitFor(() => expect(google.written).toHaveLength(1), 20_000)
  // In a raw mail, an empty line parts the headers from the body. The body must be the letter from
  // the first step and not the “Yes” of the decision in between.
  const [head, body] = google.written[0]?.raw.split('\r\n\r\n') ?? []
  expect([head, body]).toEqual([expect.stringContaining('To: finn@x.org'), 'Finn, it comes today.'])
  // Whoever writes for a mail is told so.
  const [asked] = vendors.ollama.asked.slice(-3)
  expect(JSON.stringify(asked?.body)).toContain('plain text without any Markdown')
})

test('a decision that has waited since an earlier version hands on the letter, and not its answer', async () => {
  google.written.length = 0
  const workflowId = await answering(true)
  const agentId = getWorkflowSteps(workflowId)[0]?.agentId ?? ''
  // Set before the trigger, so that both the writing and the decision wait. It is undone before
  // the decision is approved, or the draft would wait as well.
  setTrustMode(agentId, 'supervised')
  vendors.ollama.next(
    'Finn, it comes today.',
    'Yes',
    taking('create_draft', { body: '{{INPUT}}', to: 'finn@x.org', subject: 'Order' }),
  )
  const started = triggerWorkflow(workflowId, 'manual')
  const waiting = async (status: string) => {
    const last = () => getWorkflowRunTasks(started.ok ? started.runId : '').at(-1)
    await vi.waitFor(() => expect(last()?.status).toBe(status), 20_000)
    return last()?.id ?? ''
  }
  await request('workflow:approve', await waiting('paused_approval'))
  const taskId = await waiting('paused_decision')
  // Takes the key out of the stored task, and the restart below makes the run work from that. The
  // letter then has to be found without it.
  db.run("UPDATE tasks SET meta = json_remove(meta, '$.step.passesOn') WHERE id = ?", [taskId])
  setTrustMode(agentId, 'autonomous')
  liveRuns.clear()
  rehydrateActiveRuns()
  await request('workflow:approve', taskId)
  await vi.waitFor(() => expect(google.written[0]?.raw).toMatch(/\r\n\r\nFinn, it comes today\.$/), 20_000)
})

test('where the user decides otherwise than their agent, their answer is handed on', async () => {
  google.written.length = 0
  const workflowId = await answering(true)
  const [write, judge] = getWorkflowSteps(workflowId)
  await request('workflow:deleteStep', write?.id ?? '')
  // A line to nowhere makes “No” a branch that the decision knows, but one that ends the run. The
  // model chooses it, and the second queued answer is only used once the user has sent the run to
  // “Yes”.
  addStepEdge({ fromStepId: judge?.id ?? '', toStepId: null, branchLabel: 'No' })
  setTrustMode(judge?.agentId ?? '', 'supervised')
  vendors.ollama.next('No', taking('create_draft', { body: '{{INPUT}}', to: 'finn@x.org', subject: 'Open?' }))
  const started = triggerWorkflow(workflowId, 'manual')
  const task = () => getWorkflowRunTasks(started.ok ? started.runId : '')[0]
  await vi.waitFor(() => expect(task()?.status).toBe('paused_decision'), 20_000)
  setTrustMode(judge?.agentId ?? '', 'autonomous')
  await request('workflow:overrideBranch', task()?.id ?? '', 'Yes')
  await vi.waitFor(() => expect(google.written[0]?.raw).toMatch(/\r\n\r\nYes$/), 20_000)
})

test('an answer that broke off leaves in no mail unasked, whatever was ticked', async () => {
  const workflowId = await answering(true)
  google.written.length = 0
  vendors.ollama.next(
    { text: 'The price is only', cutOff: true },
    'Yes',
    taking('create_draft', { body: '{{INPUT}}', to: 'finn@x.org', subject: 'Offer' }),
  )
  triggerWorkflow(workflowId, 'manual')
  await vi.waitFor(() => expect(listWorkflowRuns(workflowId, 1)[0]?.status).toBe('failed'), 20_000)
  const [asked] = ask.mock.calls.at(-1) ?? []
  // The permission to draft unasked exists here, yet the dialog still appears because the text is
  // incomplete. It is refused by default, so the run fails and no mail is written.
  expect(asked?.remarks[0]).toMatch(/^A text that it uses is incomplete: The answer reached its limit/)
  expect(google.written).toEqual([])
})

test('a step whose connection was removed since the run began says so', async () => {
  const { id: agentId } = createAgent({ workspaceId, name: 'Mira', icon: '', color: '' })
  setTrustMode(agentId, 'autonomous')
  const { id: workflowId } = createWorkflow({ name: 'Prices' })
  const step = { workflowId, agentId, instructionTemplate: 'List the prices' }
  const stepConfig = { platformId: 'google_sheets', platformCredentialId }
  const first = addWorkflowStep({ ...step, stepOrder: 1, outputType: 'Text' })
  const second = addWorkflowStep({ ...step, stepOrder: 2, outputType: 'PlatformAction', stepConfig })
  addStepEdge({ fromStepId: first.id, toStepId: second.id })
  // The connection is removed while the model answers the first step, so it was there when the run
  // began and is gone when the second step needs it. It is the one all tests share, so a test that
  // uses it can't come after this one.
  vendors.ollama.next(() => {
    void request('platform:remove', platformCredentialId)
    return 'The lamp costs 60.'
  })
  triggerWorkflow(workflowId, 'manual')
  const remark = () => listWorkflowRuns(workflowId, 1)[0]?.remark
  await vi.waitFor(() => expect(remark()).toMatch(/^The connection .* was removed/), 20_000)
})
