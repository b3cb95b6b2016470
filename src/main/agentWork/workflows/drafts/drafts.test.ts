import '../../../frame/storage/testing.ts'

import { afterAll, beforeEach, expect, test } from 'vitest'
import { report, request } from '../../../../../test/request.ts'
import { startVendors } from '../../../../../test/vendors/index.ts'
import type { GeneratorContext, WorkflowDraft } from '../../../../contract/index.ts'
import { db, DEFAULT_WS_ID as WS } from '../../../frame/storage/index.ts'
import { setProviders, watchQuestions } from '../../../models/asking/testing.ts'
import { createAgent, createChiefAgent, deleteAgent } from '../../../records/agents/index.ts'
import { registerWorkflowHandlers } from '../channels.ts'
import { addStepEdge, listWorkflowEdges } from '../store/edges.ts'
import { addWorkflowStep, getWorkflowSteps } from '../store/steps.ts'
import { createWorkflow, getWorkflow } from '../store/workflows.ts'

const vendors = await startVendors()
const { ollama, openai } = vendors
afterAll(vendors.stop)
registerWorkflowHandlers()
createChiefAgent('Kaelo', 'warm')
const hire = (name: string) => createAgent({ workspaceId: WS, name, icon: '', color: '' })
const [mira, otto] = [hire('Mira'), hire('Otto')]

const suite = {
  credentialId: 'google',
  platformId: 'google_workspace',
  platformName: 'Google Workspace',
  suiteApps: ['Gmail', 'Drive'],
  tools: [{ name: 'messages.list', description: 'Lists mails', product: 'Gmail' }],
}

beforeEach(() => {
  db.exec('DELETE FROM workflows')
  setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
  ollama.asked.length = 0
})

async function contextNow(): Promise<GeneratorContext> {
  const context = await request('workflow:generateContext', WS)
  if ('error' in context) throw new Error(context.error)
  return context
}

const sort = {
  name: 'Sort',
  nodeType: 'decision',
  agentId: mira.id,
  instructionTemplate: 'Is it a complaint?',
  branches: [
    { label: 'Yes', targetStepIndex: 2 },
    { label: 'No', targetStepIndex: 3 },
  ],
}
const act = (name: string, more = {}) => ({
  name,
  nodeType: 'action',
  agentId: otto.id,
  instructionTemplate: `${name}.`,
  ...more,
})
const manual = { type: 'manual' }
const enquiry = { trigger: manual, steps: [sort, act('Calm'), act('Sell')] }

const generate = async (context?: GeneratorContext) =>
  request('workflow:generateDraft', 'Answer mails', context ?? (await contextNow()))

test('only the user’s own agents are offered', async () => {
  createWorkflow({ name: 'Weekly' })
  expect(await contextNow()).toMatchObject({
    agents: [{ name: 'Mira' }, { name: 'Otto' }],
    platforms: [],
    workflowNames: ['Weekly'],
  })
})

test('of many workflows, the model is told of the one that the brief names', async () => {
  const context = {
    ...(await contextNow()),
    workflowNames: [...Array(99).fill('Letters'), 'Weekly invoices'],
  }
  ollama.next(JSON.stringify(enquiry))
  await request('workflow:generateDraft', 'After my weekly invoices, write to Bob', context)
  const told = JSON.stringify(ollama.asked.at(-1)?.body.messages)
  expect(told).toContain('Weekly invoices')
})

test('whoever agrees to a paid provider agrees for the whole workflow, until they leave', async () => {
  const [local] = setProviders(
    { vendor: 'ollama', baseUrl: ollama.baseUrl },
    { vendor: 'openai', baseUrl: openai.baseUrl },
  )
  const questions = watchQuestions(() => report('provider:consentResponse', { approved: true }))
  const context = await contextNow()
  ollama.always({ status: 500, text: 'out of memory' })
  openai.always(JSON.stringify(enquiry))
  for (const left of [false, true]) {
    if (left) await request('workflow:stopGenerating')
    expect(await request('workflow:generatePlanSummary', 'Answer mails', context)).toMatchObject({
      steps: [{}, {}, {}],
    })
    expect(await generate(context)).toMatchObject({ steps: [{}, {}, {}] })
  }
  expect(questions.map(({ from }) => from.id)).toEqual([local?.id, local?.id])
})

test('a workflow is enhanced where the work of all its agents may go', async () => {
  const [, local] = setProviders(
    { vendor: 'openai', baseUrl: openai.baseUrl },
    { vendor: 'ollama', baseUrl: ollama.baseUrl },
  )
  const aiPermissions = { allowedTools: [], allowedProviderIds: [local?.id ?? ''], maxTokensPerTask: 1000 }
  const ada = createAgent({ workspaceId: WS, name: 'Ada', icon: '', color: '', aiPermissions })
  const context = await contextNow()
  const seedOf = (agentId: string) => {
    const { id: workflowId } = createWorkflow({ name: 'Doors' })
    const step = { name: 'Shut', instructionTemplate: 'Shut them', stepOrder: 1, outputType: 'Text' } as const
    addWorkflowStep({ ...step, workflowId, agentId })
    return request('workflow:serializeWorkflowSeed', workflowId)
  }
  ollama.always('{}')
  openai.always('{}')
  for (const { id } of [ada, mira]) {
    await request('workflow:checkSufficiency', String(await seedOf(id)), context)
  }
  const [paid, here] = [openai, ollama].map(({ asked }) => JSON.stringify(asked))
  expect(here).toContain('Agent: Ada')
  expect(paid).toContain('Agent: Mira')
  expect(paid).not.toContain('Agent: Ada')
  deleteAgent(ada.id)
})

test('a draft is read as small models write it', async () => {
  ollama.next(`Sure! Here it is:
\`\`\`json
{
  // The trigger
  trigger: {type: "Scheduled", scheduleCron: "5 9 * * 1"},
  'steps': [{"name": "Greet", "agentId": "mira", "instructionTemplate": "Say hello
to everyone", "platformCredentialId": "null", "outputType": "text",},],
}
\`\`\`
Let me know!`)
  expect(await generate()).toMatchObject({
    trigger: { type: 'scheduled', scheduleCron: 'weekly 1 09:05' },
    steps: [
      {
        name: 'Greet',
        nodeType: 'action',
        agentId: mira.id,
        instructionTemplate: 'Say hello\nto everyone',
        outputType: 'Text',
        platformCredentialId: null,
      },
    ],
    unresolved: [],
  })
})

test.each([
  ['Daily 9:00 PM', 'daily 21:00'],
  ['weekly 5 12:30 am', 'weekly 5 00:30'],
  ['daily 12 p.m.', 'daily 12:00'],
  ['daily  9:05', 'daily 9:05'],
])('the schedule “%s” means %s', async (scheduleCron, wanted) => {
  ollama.next(JSON.stringify({ ...enquiry, trigger: { type: 'scheduled', scheduleCron } }))
  expect(await generate()).toMatchObject({ trigger: { scheduleCron: wanted }, unresolved: [] })
})

test.each<[says: string, answer: unknown, fault: string]>([
  ['prose', 'First sort the mails, then answer them.', 'No JSON in response'],
  ['half an object', JSON.stringify(enquiry).slice(0, -60), 'The JSON breaks off before its end'],
  ['no steps', { trigger: manual, steps: [] }, 'The workflow has no steps'],
  [
    'an invented agent',
    { ...enquiry, steps: [act('Sell', { agentId: 'Seller' })] },
    'Step "Sell": agent "Seller" does not exist — needs assignment',
  ],
  [
    'a branch to step 99',
    {
      ...enquiry,
      steps: [
        { ...sort, branches: [{ label: 'Yes', targetStepIndex: 99 }, sort.branches[1]] },
        act('A'),
        act('B'),
      ],
    },
    'Step "Sort": branch "Yes" leads to none of the steps 1 to 3',
  ],
  [
    'a step without instruction',
    { ...enquiry, steps: [act('Sell', { instructionTemplate: ' ' })] },
    'Step "Sell" has no instruction: nobody would know what to do',
  ],
  [
    'a circle',
    { ...enquiry, steps: [act('Write'), act('Check', { nextStepIndex: 1 })] },
    'Cycle detected in workflow: Write → Check → Write',
  ],
  [
    'a trigger that there isn’t',
    { ...enquiry, trigger: { type: 'external_event' } },
    'Trigger type "external_event" is not supported — using manual trigger instead',
  ],
  [
    'no time for its schedule',
    { ...enquiry, trigger: 'scheduled' },
    'The schedule "" would never start the workflow. It has to be "daily HH:MM" or "weekly D HH:MM"',
  ],
  [
    'days that no schedule has',
    { ...enquiry, trigger: { type: 'scheduled', scheduleCron: 'daily 18:00 mon-fri' } },
    'The schedule "daily 18:00 mon-fri" would never start the workflow. It has to be "daily HH:MM" or "weekly D HH:MM"',
  ],
])('a model that answers with %s is told so, and may correct it', async (_says, answer, fault) => {
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer)
  ollama.next(text, JSON.stringify(enquiry))
  expect(await generate()).toMatchObject({ steps: [{ name: 'Sort' }, {}, {}], unresolved: [] })
  const [, asked, own, told] = ollama.asked.at(-1)?.body.messages ?? []
  expect([asked.content, own.content]).toEqual(['BRIEF:\nAnswer mails', text])
  expect(told.content).toContain(`- ${fault}\n`)

  // If it doesn't correct the fault, the user gets what can be stored, or reads why there is nothing.
  ollama.next(text, text)
  const draft = await generate()
  if ('error' in draft) expect(draft.error).toMatch(/^The model answered twice, but not with a workflow/)
  else expect(draft.unresolved).toEqual([fault])
})

const nothing = {
  agentId: null,
  platformCredentialId: null,
  platformProductName: null,
  platformCapabilityName: null,
}
const draftOf = (...steps: readonly object[]) =>
  ({
    trigger: { type: 'manual', scheduleCron: null, targetWorkflowId: null },
    steps: steps.map(step => ({ ...nothing, outputType: 'Text', storeToMemory: false, ...step })),
    unresolved: [],
  }) as unknown as WorkflowDraft

/** The connections of a workflow as "From > To" or "From > To: label", and its joins. */
function drawn(workflowId: string) {
  const steps = getWorkflowSteps(workflowId)
  const nameOf = (id: string | null) => steps.find(step => step.id === id)?.name ?? 'end'
  return {
    ways: listWorkflowEdges(workflowId).map(
      ({ fromStepId, toStepId, branchLabel }) =>
        `${nameOf(fromStepId)} > ${nameOf(toStepId)}${branchLabel ? `: ${branchLabel}` : ''}`,
    ),
    any: steps.filter(step => step.joinMode === 'any').map(step => step.name),
  }
}

const branches = (...targets: readonly number[]) =>
  targets.map((targetStepIndex, index) => ({ label: 'ABC'[index], targetStepIndex }))

test.each<[says: string, steps: readonly object[], ways: readonly string[], any: readonly string[]]>([
  ['steps follow each other', [act('One'), act('Two'), act('Three')], ['One > Two', 'Two > Three'], []],
  [
    'a branch ends where the next begins',
    [{ ...sort, branches: branches(2, 4) }, act('One'), act('Two'), act('Three'), act('Four')],
    ['Sort > One: A', 'Sort > Three: B', 'One > Two', 'Three > Four'],
    [],
  ],
  [
    'branches meet again where they say so',
    [{ ...sort, branches: branches(2, 3, 0) }, act('One', { nextStepIndex: 4 }), act('Two'), act('Three')],
    ['Sort > One: A', 'Sort > Two: B', 'Sort > end: C', 'One > Three', 'Two > Three'],
    ['Three'],
  ],
  [
    'a branch to nowhere takes no other’s steps',
    [{ ...sort, branches: branches(99, 3, 99) }, act('One'), act('Two')],
    ['Sort > One: A', 'Sort > Two: B', 'Sort > end: C'],
    [],
  ],
])('a draft is stored so that %s', async (_says, steps, ways, any) => {
  const stored = await request(
    'workflow:persistDraft',
    'Mails',
    'Sort',
    draftOf(...steps),
    await contextNow(),
  )
  expect('error' in stored ? stored : drawn(stored.workflowId)).toEqual({ ways, any })
})

test('what the model has chosen waits for the user’s word, and so does a stand-in', async () => {
  const draft = draftOf(
    {
      ...act('List'),
      agentId: null,
      platformCredentialId: 'google',
      platformProductName: 'Gmail',
      platformCapabilityName: 'messages.list',
    },
    act('Answer'),
  )
  const trigger = { type: 'scheduled', scheduleCron: 'daily 09:00', targetWorkflowId: null } as const
  const context = { ...(await contextNow()), platforms: [suite] }
  const stored = await request('workflow:persistDraft', 'Mails', 'Sort', { ...draft, trigger }, context)
  const id = 'error' in stored ? '' : stored.workflowId
  expect(getWorkflow(id)).toMatchObject({ status: 'draft', source: 'generated', scheduleCron: 'daily 09:00' })
  expect(getWorkflow(id)?.nextRunAt).toBeTruthy()
  expect(getWorkflowSteps(id)).toMatchObject([
    {
      agentId: mira.id,
      agentSuggested: true,
      capabilitySuggested: true,
      outputType: 'PlatformAction',
      stepConfig: { platformCredentialId: 'google', capabilityId: 'messages.list', platformId: 'gmail' },
    },
    { agentId: otto.id, agentSuggested: true, capabilitySuggested: false, stepConfig: null },
  ])
})

test('a step that the model has kept goes on acting where it did', async () => {
  const { id } = createWorkflow({ name: 'Orders', status: 'draft' })
  const stepConfig = { platformId: 'google_sheets', platformCredentialId: 'google' }
  const kept = { outputType: 'PlatformAction', stepConfig, storeToMemory: true, agentId: otto.id } as const
  const elsewhere = { ...kept, stepConfig: { ...stepConfig, targetResourceId: 'other' } }
  const log = { workflowId: id, name: 'Log', instructionTemplate: 'Add a row' }
  addWorkflowStep({ ...log, stepOrder: 1, ...kept })
  addWorkflowStep({ ...log, stepOrder: 2, ...elsewhere })
  const steps = [
    act('Log', { instructionTemplate: 'Add a row' }),
    // Some models say where it acts, though not on what.
    act('Log', {
      instructionTemplate: 'Add a row',
      platformCredentialId: 'google',
      platformProductName: 'Sheets',
    }),
    act('Log', { instructionTemplate: 'Add a row' }),
    act('Translate', { instructionTemplate: 'Translate it' }),
  ]
  const context = { ...(await contextNow()), platforms: [suite] }
  await request('workflow:persistEnhancedDraft', id, 'Orders', '', draftOf(...steps), context)
  expect(getWorkflowSteps(id)).toMatchObject([
    kept,
    elsewhere,
    kept,
    { outputType: 'Text', stepConfig: null },
  ])
})

test('a kept step of which the user now wants a picture, or to have it remembered, gives that', async () => {
  const { id } = createWorkflow({ name: 'Shop', status: 'draft' })
  for (const [at, name] of ['Logo', 'Slogan'].entries()) {
    const step = { workflowId: id, name, instructionTemplate: `${name}.`, stepOrder: at + 1 }
    addWorkflowStep({ ...step, agentId: otto.id, outputType: 'Text' })
  }
  const draft = draftOf(act('Logo', { outputType: 'Image' }), act('Slogan', { storeToMemory: true }))
  await request('workflow:persistEnhancedDraft', id, 'Shop', '', draft, await contextNow())
  expect(getWorkflowSteps(id)).toMatchObject([
    { outputType: 'Image', storeToMemory: false },
    { outputType: 'Text', storeToMemory: true },
  ])
})

test('a draft is enhanced whole or stays as it was, with its long instructions', async () => {
  const { id } = createWorkflow({ name: 'Offers', status: 'draft' })
  const long = `Write an offer for ${'Orrin & Vale, '.repeat(20)}in two pages.`
  const add = (name: string, instructionTemplate: string, stepOrder: number) =>
    addWorkflowStep({
      workflowId: id,
      name,
      stepOrder,
      agentId: mira.id,
      instructionTemplate,
      outputType: 'Text',
    })
  const [check, write] = [add('Check', `${long} Check it.`, 1), add('Write', long, 2)]
  const other = createWorkflow({ name: 'Restock' })
  addStepEdge({ fromStepId: check.id, toStepId: write.id })
  addStepEdge({ fromStepId: write.id, toWorkflowId: other.id })

  const seed = (await request('workflow:serializeWorkflowSeed', id)) as string
  const shown = `${long.slice(0, 150)}…`
  expect(seed.split('\n').slice(1)).toEqual([
    'Name: Offers',
    'Trigger: manual',
    '',
    'Steps:',
    '1. Check [action] — Agent: Mira',
    `   Instruction: ${shown}`,
    '   → Step 2: Write',
    '2. Write [action] — Agent: Mira',
    `   Instruction: ${shown}`,
    '   → cross-workflow: "Restock"',
  ])
  const context = await contextNow()
  ollama.next(JSON.stringify({ trigger: manual, steps: [act('Write', { instructionTemplate: shown })] }))
  const draft = await request(
    'workflow:generateDraft',
    `${seed}\n\n---\nUser wants to: check nothing`,
    context,
  )
  if ('error' in draft) throw new Error(draft.error)
  expect(draft.unresolved).toEqual([expect.stringContaining('"Restock"')])

  db.exec(`CREATE TEMP TRIGGER full BEFORE INSERT ON workflow_steps WHEN NEW.name = 'Two'
           BEGIN SELECT RAISE(ABORT, 'full'); END`)
  const tooMuch = draftOf(act('One'), act('Two'))
  expect(await request('workflow:persistEnhancedDraft', id, 'Offers', seed, tooMuch, context)).toHaveProperty(
    'error',
  )
  expect(getWorkflowSteps(id).map(({ name }) => name)).toEqual(['Check', 'Write'])
  expect(await request('workflow:persistEnhancedDraft', id, 'Offers', seed, draft, context)).toMatchObject({
    workflowId: id,
  })
  expect(getWorkflowSteps(id)).toMatchObject([{ name: 'Write', instructionTemplate: long }])
  expect(await request('workflow:persistEnhancedDraft', other.id, 'Restock', seed, draft, context)).toEqual({
    error: expect.stringContaining('no draft'),
  })
})
