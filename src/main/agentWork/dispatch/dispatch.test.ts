/*
 * Dispatches tasks over the channel that pages use, against vendor servers started here, and
 * checks what reaches the window, the task, its files, its agent and the vendor. A test queues
 * replies with vendor.next or sets a lasting one with vendor.always, dispatches, and then looks at
 * the outcome and at vendor.asked. Agent, provider and vendors are shared, so what a test switches
 * off or sets for good has to be put back for those after it. The bare import stands first because
 * modules are evaluated in order, and storage is used by those that follow.
 */
import '../../frame/storage/testing.ts'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { BrowserWindow } from 'electron'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { type Reply, startVendors } from '../../../../test/vendors/index.ts'
import type { TaskStep, TaskStreamChunk } from '../../../contract/index.ts'
import { listEvents } from '../../frame/events/index.ts'
import { admitPage } from '../../frame/messages/index.ts'
import { db, DEFAULT_WS_ID as WS, writeWaiting } from '../../frame/storage/index.ts'
import { isAppBusy } from '../../frame/work/index.ts'
import { registerProviderHandlers } from '../../models/asking/index.ts'
import { addProviders, setProviders } from '../../models/asking/testing.ts'
import { removeProvider, updateProvider } from '../../models/providers/index.ts'
import { appendToAgentFile, createAgent, getAgent, updateAgent } from '../../records/agents/index.ts'
import { listArtifacts } from '../../records/artifacts/index.ts'
import { createTask, getTask, listTasks, updateTask } from '../../records/tasks/index.ts'
import { getAgentTrustStats } from '../../records/trust/index.ts'
import { MEMORY_DIR, setMemory } from '../memory/index.ts'
import { installSkill } from '../skills/index.ts'
import { isRefusalResponse, registerDispatchHandlers, requestForTask } from './index.ts'

/**
 * Awaited at the top level, because the provider below needs the address of a server that is
 * already running.
 */
const vendors = await startVendors()
afterAll(vendors.stop)
registerDispatchHandlers()
// The tests also switch off, reorder and remove providers over their channels, which need these
// handlers.
registerProviderHandlers()

const vendor = vendors.openai
const [provider] = setProviders({ vendor: 'openai', baseUrl: vendor.baseUrl })
const agent = createAgent({ workspaceId: WS, name: 'Ana', icon: '', color: '', systemPrompt: 'You are Ana.' })

/**
 * The status is read at the moment a chunk arrives. That shows whether a task was already stored
 * as done when the page heard of its end, which a later look couldn't tell.
 */
const sent: (TaskStreamChunk & { readonly channel: string; readonly status?: string })[] = []
const isDestroyed = () => false
/**
 * Messages that belong to no task are passed over, so the tests can count chunks.
 */
function send(channel: string, chunk?: TaskStreamChunk): void {
  if (chunk?.taskId) sent.push({ channel, ...chunk, status: getTask(chunk.taskId)?.status })
}
const window = { isDestroyed, webContents: { isDestroyed, send } } as unknown as BrowserWindow
admitPage(window.webContents)
// Whatever asks Electron for its windows gets this one, and what it sends there ends up in the
// array above.
vi.spyOn(BrowserWindow, 'getAllWindows').mockReturnValue([window])
// Emptied in place, since the fake window goes on writing into this same array.
beforeEach(() => {
  sent.length = 0
})

const newTask = () =>
  createTask({ workspaceId: WS, text: 'Say it', agentId: agent.id, agentName: 'Ana', agentColor: '' }).id

/**
 * An empty providerId leaves the choice of provider open, while the default names one as if the
 * user had chosen it. Several tests below depend on that difference.
 */
const dispatch = (taskId: string, agentId = agent.id, providerId = provider?.id ?? '') =>
  request('ai:dispatch', taskId, agentId, 'Say it', providerId, 'gpt-4o')

/**
 * Waits for the first chunk, so that what a test does next hits a task in the middle of its
 * answer.
 */
const writing = (taskId: string) => expect.poll(() => sent.some(chunk => chunk.taskId === taskId)).toBe(true)

/**
 * Gives every note in the folder, whichever task it came from, so later tests look for their own
 * by taskId.
 */
function stagedNotes(): { readonly taskId: string; readonly result: string }[] {
  const staging = join(MEMORY_DIR, 'staging')
  return readdirSync(staging).map(name => JSON.parse(readFileSync(join(staging, name), 'utf8')))
}

test('a task is answered before all eyes, and its result is kept in every place', async () => {
  setMemory({ workspaceId: WS, key: 'team', value: ['Ana', 'Bo'], scope: 'global' })
  const pieces = Array.from({ length: 300 }, (_, n) => `${n} `)
  const text = pieces.join('')
  vendor.next({ text: pieces, rate: 1000 })
  const id = newTask()
  expect(await dispatch(id)).toEqual({ success: true, result: text })

  // The pattern is tied to both ends, and its dots don't cross line breaks. A paragraph that is
  // added, lost or moved in the system prompt therefore fails here.
  expect(vendor.asked.at(-1)?.body).toMatchObject({
    model: 'gpt-4o',
    max_tokens: agent.aiPermissions.maxTokensPerTask,
    messages: [
      {
        role: 'system',
        content: expect.stringMatching(
          /^You are Ana\.\n\nWrite in the language of the request.*\n\nToday is \w+, \d+ \w+ \d{4}\.\n\nOnly a text comes of this task.*\n\nYou can't look anything up.*, unless a search.*\n\n## Shared Memory\nteam: \["Ana","Bo"\]$/,
        ),
      },
      { role: 'user', content: 'Say it' },
    ],
  })
  expect(sent.map(({ chunk }) => chunk).join('')).toBe(text)
  // The 300 pieces must reach the page in more than one chunk but in fewer than 60: the answer is
  // shown while it grows, without a message for each piece.
  expect(sent.length).toBeGreaterThan(1)
  expect(sent.length).toBeLessThan(60)
  // Exactly one chunk says that the task is done, and it is the last. It carries no text, and by
  // then the task is stored as done, so a page that reads the task on hearing of it finds the
  // result.
  expect(sent.filter(({ done }) => done)).toEqual([sent.at(-1)])
  expect(sent.at(-1)).toMatchObject({ taskId: id, chunk: '', status: 'done' })

  const task = getTask(id)
  expect(task).toMatchObject({ status: 'done', result: text, error: null })
  expect(readFileSync(task?.artifactPath ?? '', 'utf8')).toContain(`## Result\n\n${text}`)
  expect(getAgent(agent.id)).toMatchObject({ status: 'idle', meta: { tasksCompleted: 1 } })
  // Events are listed with the newest first.
  expect(listEvents(WS)).toMatchObject([
    { type: 'TaskCompleted', payload: { mark: 'Only text' } },
    { type: 'TaskStarted' },
  ])
  expect(stagedNotes()).toMatchObject([{ taskId: id, result: text }])
})

test.each<[string, Reply[]]>([
  ['thoughts whose first tag is missing', [{ text: ['They want it.', '\n</think>\n', 'Said.'] }]],
  ['a call of a tool, asked again', [{ tool: { name: 'say', input: {} } }, { text: 'Said.' }]],
  [
    'words that its vendor breaks off for such a call, asked again',
    [{ text: 'I call', finish: 'function_call_filter: MALFORMED_FUNCTION_CALL' }, { text: 'Said.' }],
  ],
])('a task keeps none of this: %s', async (_what, replies) => {
  // Where a case has two replies, the second is reached only if the task asks again by itself.
  vendor.next(...replies)
  const id = newTask()
  expect(await dispatch(id)).toEqual({ success: true, result: 'Said.' })
  expect(getTask(id)).toMatchObject({ status: 'done', result: 'Said.' })
})

test('thoughts that were stored before they were known as such don’t stay, if nothing follows them', async () => {
  const thoughts = Array.from({ length: 40 }, (_, n) => `Thought ${n}. `)
  const unsaid = { text: '', ending: 'break' } as const
  // Until the closing tag arrives, these thoughts look like an answer and may be stored as one.
  // The reply then breaks off with nothing after the tag, so the stored text has to be taken back
  // to an empty result. The two empty replies before it use up the earlier tries.
  vendor.next(unsaid, unsaid, { text: [...thoughts, '\n</think>\n'], rate: 10, ending: 'break' })
  const id = newTask()
  expect(await dispatch(id)).toMatchObject({ success: false })
  expect(getTask(id)).toMatchObject({ status: 'error', result: '' })
})

test('a model that does nothing but call tools is asked three times', async () => {
  // The list of requests grows from test to test, so only the difference counts.
  const before = vendor.asked.length
  vendor.next(...Array(3).fill({ text: 'I call', finish: 'function_call_filter: MALFORMED_FUNCTION_CALL' }))
  const id = newTask()
  expect(await dispatch(id)).toMatchObject({
    success: false,
    error: expect.stringMatching(/called a tool in a way/),
  })
  expect(vendor.asked.length - before).toBe(3)
})

test('a step of a run that has waited for a yes counts “tomorrow” from the day on which that began', () => {
  const id = newTask()
  expect(requestForTask(agent, id, 'Say it').systemPrompt).not.toContain('asked for on')
  // Noon in UTC is 2 March in nearly every time zone, so the expected weekday hardly depends on
  // where the test runs.
  db.run('UPDATE tasks SET created_at = ? WHERE id = ?', ['2026-03-02T12:00:00.000Z', id])
  const next = newTask()
  // The second task was created just now and has only the run in common with the first. It must
  // name 2 March all the same: the date is that of the run's beginning, and not of the step.
  db.run("UPDATE tasks SET workflow_run_id = 'a-run' WHERE id IN (?, ?)", [id, next])
  for (const step of [id, next]) {
    expect(requestForTask(agent, step, 'Say it').systemPrompt).toMatch(
      /^Today is .*\. This was asked for on Monday, 2 March 2026\. /m,
    )
  }
})

test('who can’t search the web says who can, but not in a step, whose text may be sent to somebody', () => {
  const id = newTask()
  // A function, because the prompt has to be built anew after the task's meta has changed.
  const prompt = () => requestForTask(agent, id, 'Compare the prices').systemPrompt
  expect(prompt()).toMatch(/say that you don't know it\. Then also tell the user .*Kaelo can search the web/)
  const meta = getTask(id)?.meta
  // An id is enough for a step here: that the task has one at all is what changes the prompt.
  updateTask(id, { meta: meta && { ...meta, step: { id: 's' } as TaskStep } })
  expect(prompt()).toContain("say that you don't know it.")
  expect(prompt()).not.toContain('Kaelo')
})

test('an agent that tells what it has done in a service isn’t told that it can only write', () => {
  const id = newTask()
  const prompt = () => requestForTask(agent, id, 'Say it').systemPrompt
  expect(prompt()).toContain('Only a text comes of this task')
  const meta = getTask(id)?.meta
  // An empty list is enough: what counts is that it is there, and not that something stands in it.
  updateTask(id, { meta: meta && { ...meta, changed: [] } })
  expect(prompt()).not.toContain('Only a text comes of this task')
})

test.each<[string, Reply[], string, RegExp]>([
  ['refuses', [{ status: 401 }], '', /^OpenAI .*refused the key/],
  [
    'finds it too long',
    [{ status: 413 }],
    '',
    /^This is too long for .* Most of it comes from Ana’s own files/,
  ],
  [
    'breaks off three times',
    ['One', 'Two', 'Half of'].map(text => ({ text, ending: 'break' })),
    'Half of',
    /^OpenAI .*broke off/,
  ],
])('a task whose vendor %s says so, and can be tried again', async (_case, replies, result, sentence) => {
  // “Whole.” waits behind the failures. A refused key and a text that is too long must not be
  // asked again by themselves, or the first dispatch would already get it. Broken answers are
  // tried three times, and the last half is kept.
  vendor.next(...replies, 'Whole.')
  const id = newTask()
  expect(await dispatch(id)).toEqual({ success: false, error: expect.stringMatching(sentence) })
  expect(getTask(id)).toMatchObject({ status: 'error', result, error: expect.stringMatching(sentence) })
  expect(sent.at(-1)).toMatchObject({ done: true, status: 'error' })
  expect(getAgent(agent.id)?.status).toBe('idle')

  // The same task is dispatched again: its new result replaces the half answer, and the old error
  // is cleared.
  await dispatch(id)
  expect(getTask(id)).toMatchObject({ status: 'done', result: 'Whole.', error: null })
})

test('half an answer is there to read while its vendor is waited for, and gives way to the next one', async () => {
  vendor.next({ text: 'Half of', ending: 'break' }, { status: 503 }, 'Whole.')
  const id = newTask()
  const done = dispatch(id)
  // The wait caused by the 503 is the moment to look: the half answer has been sent, and the next
  // try hasn't begun to replace it.
  await expect.poll(() => getTask(id)?.waitsFor).toMatch(/^OpenAI /)
  expect(sent.map(({ chunk }) => chunk).join('')).toBe('Half of')
  expect(await done).toEqual({ success: true, result: 'Whole.' })
  expect(getTask(id)).toMatchObject({ status: 'done', result: 'Whole.', error: null })
})

test('half an answer stays where its provider is switched off meanwhile, and no other is there', async () => {
  vendor.next({ text: 'Half of', ending: 'break' }, { status: 503 })
  const id = newTask()
  // The provider is left open, so another one would be taken if there were any. As there is none,
  // the task fails, and the half answer is better than nothing.
  const done = dispatch(id, agent.id, '')
  await expect.poll(() => getTask(id)?.waitsFor).toMatch(/^OpenAI /)
  await request('provider:update', provider?.id ?? '', { enabled: false })
  expect(await done).toMatchObject({ success: false })
  expect(getTask(id)).toMatchObject({ status: 'error', result: 'Half of' })
  await request('provider:update', provider?.id ?? '', { enabled: true })
})

test('an answer that had to be waited for counts for its agent, too', async () => {
  const counted = () => Number(getAgent(agent.id)?.meta.totalTokensUsed ?? 0)
  const before = counted()
  // The refused request adds no tokens, and the one that succeeds adds 30 + 4 = 34.
  vendor.next({ status: 503 }, { text: 'Done.', usage: { input: 30, output: 4 } })
  expect(await dispatch(newTask())).toEqual({ success: true, result: 'Done.' })
  expect(counted()).toBe(before + 34)
})

test('a task whose provider lacks credit fails with a word on who is ready, and goes there when tried again', async () => {
  const { groq } = vendors
  const [other] = addProviders({ vendor: 'groq', baseUrl: groq.baseUrl })
  vendor.next({ status: 402, text: 'No balance' })
  const id = newTask()
  const ask = () => request('ai:dispatch', id, agent.id, 'Say it', '', '')
  // The task doesn't move to groq by itself. It fails and names groq, and only the next try goes
  // there.
  expect(await ask()).toEqual({
    success: false,
    error: expect.stringMatching(
      /credit .* is used up.* My groq is ready: try again, and it does this task\.$/,
    ),
  })
  // Nothing is queued any more, so each vendor gives its usual greeting, which tells who has
  // answered.
  expect(await ask()).toEqual({ success: true, result: 'Hello from groq.' })
  // The user chooses another provider by hand, as they could before.
  expect(await dispatch(id)).toEqual({ success: true, result: 'Hello from openai.' })
  removeProvider(other?.id ?? '')
})

test('a provider that the user left open is chosen anew, and one that they chose is not', async () => {
  const id = newTask()
  vendor.next('One.')
  await dispatch(id, agent.id, '')
  expect(getTask(id)?.meta.askedProviderId).toBe(provider?.id)

  updateProvider(provider?.id ?? '', { enabled: false })
  const [other] = addProviders({ vendor: 'groq', baseUrl: vendors.groq.baseUrl })
  // A provider named by the user is not replaced when it is switched off: the task fails and says
  // so. With the choice left open, the dispatch after this one goes to groq.
  expect(await dispatch(id)).toMatchObject({ error: expect.stringMatching(/^My openai is switched off/) })
  vendors.groq.next('Two.')
  await dispatch(id, agent.id, '')
  expect(getTask(id)).toMatchObject({ result: 'Two.', meta: { askedProviderId: other?.id } })
  updateProvider(provider?.id ?? '', { enabled: true })
})

test('a task whose provider is switched off while it waits for it goes to the next', async () => {
  vendor.always({ status: 429 })
  const id = newTask()
  const done = dispatch(id, agent.id, '')
  await expect.poll(() => getTask(id)?.waitsFor).toMatch(/^OpenAI takes no more requests/)
  // Added only once the task is waiting for OpenAI, so that it can't have been the first choice.
  const [other] = addProviders({ vendor: 'groq', baseUrl: vendors.groq.baseUrl })
  await request('provider:update', provider?.id ?? '', { enabled: false })
  expect(await done).toEqual({ success: true, result: 'Hello from groq.' })
  expect(getTask(id)?.meta.askedProviderId).not.toBe(provider?.id)
  expect(stagedNotes().find(({ taskId }) => taskId === id)).toMatchObject({ provider: 'Groq' })
  // A reply set with always stays until it is replaced, and the refusal would otherwise hold up
  // the tests that follow.
  vendor.always('Hello from openai.')
  await request('provider:update', provider?.id ?? '', { enabled: true })
  removeProvider(other?.id ?? '')
})

test('a task that waits for a local model which is removed goes to a paid one only when it is tried again', async () => {
  vendors.ollama.always({ status: 503 })
  const [local] = addProviders({ vendor: 'ollama', baseUrl: vendors.ollama.baseUrl })
  // The local model comes first in the order, so a task whose provider is left open goes to it.
  await request('provider:reorder', [local?.id ?? '', provider?.id ?? ''])
  const id = newTask()
  const done = dispatch(id, agent.id, '')
  await expect.poll(() => getTask(id)?.waitsFor).toMatch(/^Ollama /)
  const before = vendor.asked.length
  await request('provider:remove', local?.id ?? '')
  expect(await done).toMatchObject({
    error: expect.stringMatching(/^Ollama was removed.* Try again, and OpenAI /),
  })
  // OpenAI was ready and still wasn't asked: a text meant for a local model goes to a paid service
  // only when the user tries again.
  expect(vendor.asked).toHaveLength(before)
  expect(await dispatch(id, agent.id, '')).toMatchObject({ success: true })
})

test('a task that waits for a provider which its agent may no longer use goes to another, unseen by the first', async () => {
  vendor.always({ status: 429 })
  const id = newTask()
  const done = dispatch(id, agent.id, '')
  await expect.poll(() => getTask(id)?.waitsFor).toMatch(/^OpenAI takes no more requests/)
  const [other] = addProviders({ vendor: 'groq', baseUrl: vendors.groq.baseUrl })
  const { aiPermissions } = agent
  updateAgent(agent.id, { aiPermissions: { ...aiPermissions, allowedProviderIds: [other?.id ?? ''] } })
  // Counted after the permission is gone, so one more try at OpenAI would show in the number.
  const before = vendor.asked.length
  expect(await done).toEqual({ success: true, result: 'Hello from groq.' })
  expect(vendor.asked).toHaveLength(before)
  vendor.always('Hello from openai.')
  // The agent object dates from its creation, so this brings back the permissions it had then.
  updateAgent(agent.id, { aiPermissions })
  removeProvider(other?.id ?? '')
})

test('a model that answers nothing is asked once more, and then its task has failed', async () => {
  const before = getAgentTrustStats(agent.id)
  // The first task takes the first two replies and the second task the other two. A mere line
  // break counts as no text, just as an empty reply does.
  vendor.next('', 'Said.', '\n', '')
  expect(await dispatch(newTask())).toEqual({ success: true, result: 'Said.' })
  const id = newTask()
  expect(await dispatch(id)).toMatchObject({
    success: false,
    error: expect.stringMatching(/^OpenAI gave no text/),
  })
  expect(getTask(id)?.status).toBe('error')
  // Two tasks were run, but only the one that gave a text counts for the agent.
  expect(getAgentTrustStats(agent.id).tasksApproved).toBe(before.tasksApproved + 1)
  expect(stagedNotes().some(({ taskId }) => taskId === id)).toBe(false)
})

test('half an answer is called one in every place, until a whole one takes its place', async () => {
  vendor.next({ text: 'Half of', cutOff: true }, 'Whole.')
  const id = newTask()
  await dispatch(id)
  const task = getTask(id)
  // The task's result stays as the model wrote it, and the limit is told in its meta. The file and
  // the staged note have no such field, so there the remark stands before the text.
  expect(task).toMatchObject({
    result: 'Half of',
    meta: { cutOff: expect.stringContaining('limit of 1,000 tokens') },
  })
  expect(readFileSync(task?.artifactPath ?? '', 'utf8')).toMatch(/## Result\n\n\*Incomplete: .*\n\nHalf of/)
  expect(stagedNotes().find(({ taskId }) => taskId === id)?.result).toMatch(/^\*Incomplete/)

  await dispatch(id)
  // The whole answer has to remove the mark, or the task would go on being called incomplete.
  expect(getTask(id)?.meta).not.toHaveProperty('cutOff')
})

test('an answer that comes to a full disk is there to read, and stored once there is room', async () => {
  const text = 'Precious words. '.repeat(20_000)
  // A reply given as a function is made when the request arrives, so the disk fills up only after
  // the task has started. SQLite never sets this limit below the present size: the database keeps
  // its pages but can't grow, and 320,000 characters need new ones.
  vendor.next(() => {
    db.exec('PRAGMA max_page_count = 1')
    return text
  })
  const id = newTask()
  await dispatch(id)
  expect(getTask(id)).toMatchObject({
    status: 'error',
    error: expect.stringMatching(/^The disk is full/),
    result: text,
  })
  // Though nothing can be stored, the task must not be listed as running for ever.
  expect(listTasks(WS, { status: 'running' })).toEqual([])
  expect(await dispatch(id)).toMatchObject({
    success: false,
    error: expect.stringMatching(/^The disk is full/),
  })

  db.exec('PRAGMA max_page_count = 4294967294')
  writeWaiting()
  expect(getTask(id)).toMatchObject({ status: 'done', error: null, result: text })
  // Reads the row itself, because getTask gave the result even before it could be stored.
  expect(db.get('SELECT status FROM tasks WHERE id = ?', [id])).toEqual({ status: 'done' })
})

test.each([
  ['agent', () => ['nobody'] as const, 'Agent nobody not found'],
  ['provider', () => [agent.id, 'gone'] as const, expect.stringMatching(/^A provider was removed\. Choose/)],
])('without its %s a task stays as it was', async (_case, parties, error) => {
  const id = newTask()
  // The first case names only an agent and so keeps the default provider. Both are turned down
  // before the task starts: it stays pending, and the page gets no chunk.
  expect(await dispatch(id, ...parties())).toEqual({ success: false, error })
  expect(getTask(id)?.status).toBe('pending')
  expect(sent).toEqual([])
})

test('an agent works by what its user has written into its files and form', async () => {
  const profile = { tone: 'friendly', outputFormat: 'prose', workStyle: 'Measure twice.' }
  const bo = createAgent({ workspaceId: WS, name: 'Bo', icon: '', color: '', profile })
  appendToAgentFile(bo.id, 'Learn.md', 'The cable is 2 m long.')
  vendor.next('Yes')
  await dispatch(newTask(), bo.id)
  const prompt = vendor.asked.at(-1)?.body.messages.at(0).content
  // Here the dots do cross lines. The corrections from the agent's file must come before the work
  // style from its form.
  expect(prompt).toMatch(/CORRECTIONS YOU HAVE BEEN GIVEN.*The cable is 2 m long\..*Measure twice\./s)
})

test('cancelling ends one task at its vendor, and no other', async () => {
  // The first answer is 25 times as long as the second, so it is still being written when it is
  // cancelled.
  vendor.next({ text: 'word '.repeat(5000), rate: 500 }, { text: 'so '.repeat(200), rate: 500 })
  const [cancelled, other] = [newTask(), newTask()]
  const outcome = dispatch(cancelled)
  await writing(cancelled)
  // Taken before the other task is dispatched, whose request would then be the last one.
  const asked = vendor.asked.at(-1)
  const going = dispatch(other)
  expect(await dispatch(cancelled)).toEqual({ success: false, error: 'This task is running already.' })
  expect(isAppBusy()).toBe(true)

  expect(await request('ai:cancel', cancelled)).toBe(true)
  expect(await outcome).toEqual({ success: false, error: 'The task was cancelled.' })
  // Ending the task here isn't enough: the vendor has to see that its connection was closed, or it
  // would go on writing.
  await expect.poll(() => asked?.leftAt).toBeDefined()
  expect(getTask(cancelled)).toMatchObject({
    status: 'cancelled',
    result: expect.stringMatching(/^word word/),
    error: null,
    completedAt: expect.any(String),
  })
  // The agent still has the other task in hand and becomes idle only after that one.
  expect(getAgent(agent.id)?.status).toBe('running')

  expect(await going).toMatchObject({ success: true })
  expect(getAgent(agent.id)?.status).toBe('idle')
  expect(isAppBusy()).toBe(false)
  expect(await request('ai:cancel', cancelled)).toBe(false)
})

test('a task that is deleted while it runs stays deleted', async () => {
  vendor.next({ text: 'so '.repeat(100), rate: 500 })
  const id = newTask()
  const outcome = dispatch(id)
  await writing(id)
  // The answer is still coming in, and its end must not set the status back to done.
  updateTask(id, { status: 'deleted' })
  await outcome
  expect(getTask(id)?.status).toBe('deleted')
})

test('a page can name any task, and reaches no other folder with it', async () => {
  const before = listArtifacts().length
  await dispatch('../../../x')
  // The id belongs to no task made here and looks like a path. The file it leads to must still be
  // found among the artifacts, as exactly one more.
  expect(listArtifacts()).toHaveLength(before + 1)
})

// Blanks and capitals at the start make no difference, but other words before the refusal do, and
// after 300 spaces it is no longer found.
test.each([
  ["\n\n I CAN'T do that", true],
  ['Unfortunately, I cannot', true],
  ['As an AI I can’t', false],
  ['As an AI I cannot', true],
  ['I lacked nothing', true],
  ['Sure. I cannot wait', false],
  [`${' '.repeat(300)}I cannot`, false],
])('%j is a refusal: %s', (text, expected) => {
  expect(isRefusalResponse(text)).toBe(expected)
})

test('fifty tasks at once end as they should and leave no memory behind', async () => {
  setFlagsFromString('--expose_gc')
  // V8 puts gc only into contexts that are created after the flag is set, so it is fetched from a
  // new one.
  const collect = runInNewContext('gc') as () => void
  const heap = () => {
    collect()
    return process.memoryUsage().heapUsed
  }
  async function fiftyTasks() {
    const ids = Array.from({ length: 50 }, newTask)
    // Every fifth reply is an error, 10 of 50. Which task gets which reply depends on the order in
    // which the requests arrive, so each state is compared with its own outcome, and only the
    // number of errors is fixed.
    vendor.next(
      ...ids.map((_, n) => (n % 5 === 0 ? { status: 400 } : { text: 'word '.repeat(400), rate: 1000 })),
    )
    const outcomes = await Promise.all(ids.map(id => dispatch(id)))
    const states = ids.map(id => getTask(id)?.status)
    expect(states).toEqual(outcomes.map(({ success }) => (success ? 'done' : 'error')))
    expect(states.filter(state => state === 'error')).toHaveLength(10)
    // These lists belong to the test and would otherwise count as memory left behind by the tasks.
    sent.length = 0
    vendor.asked.length = 0
  }
  // The first round fills whatever is loaded or cached once, so that the second shows only what
  // grows with each round.
  await fiftyTasks()
  const before = heap()
  await fiftyTasks()
  expect(heap() / before).toBeLessThan(1.1)
})

test('what an agent has noted over the years is shortened for a model that can’t hold it', async () => {
  const cleo = createAgent({ workspaceId: WS, name: 'Cleo', icon: '', color: '' })
  for (let n = 0; n < 300; n++) {
    appendToAgentFile(
      cleo.id,
      'Knowledge.md',
      `\n- Lamp ${n} ${'glows '.repeat(20)}\n  _(operator, 2026-03-04)_\n`,
    )
  }
  // A 400 alone fails a task, as among the fifty above. Here its words say that the text is too
  // long, and the task is asked again with less.
  vendor.next({ status: 400, text: 'the input length exceeds the context length' }, 'Said.')
  expect(await dispatch(newTask(), cleo.id)).toEqual({ success: true, result: 'Said.' })
  const [full, short] = vendor.asked.slice(-2).map(({ body }) => body.messages[0].content)
  expect(full).toContain('Lamp 0 ')
  // The notes come to more than 40,000 characters. What is kept is the end of the file, where the
  // newest ones stand.
  expect(short).toContain('Lamp 299 ')
  expect(short.length).toBeLessThan(5000)
})

test('an agent with many skills works on a model that can hold the best of them', async () => {
  const dora = createAgent({ workspaceId: WS, name: 'Dora', icon: '', color: '' })
  for (let n = 0; n < 20; n++) {
    const slug = n === 7 ? 'friendly-letter' : `letter-${n}`
    // Each guide has about 8,500 characters, so all twenty come to some 170,000. Only the seventh
    // has a slug with both words of the request, “friendly” and “letter”.
    const files = [{ path: 'SKILL.md', contents: `Guide ${n}. ${'Read all fields. '.repeat(500)}` }]
    const found = { id: slug, slug, source: 'a/b', files, hash: 'f'.repeat(64), fetchedVia: 'here' }
    const more = { pinnedCommit: null, catalogHashComparison: 'unavailable:here' } as const
    installSkill(dora.id, 'local-folder', { ...found, ...more }, [])
  }
  const tooLong = { status: 400, text: 'the input length exceeds the context length' }
  vendor.next(tooLong, tooLong, tooLong, 'Said.')
  const id = newTask()
  expect(
    await request('ai:dispatch', id, dora.id, 'Write a friendly letter', provider?.id ?? '', 'gpt-4o'),
  ).toEqual({
    success: true,
    result: 'Said.',
  })
  const counts = vendor.asked.slice(-4).map(({ body }) => body.messages[0].content.match(/Guide \d+/g))
  // Each refusal halves the number of skills, and 5 / 2 = 2.5 becomes 3. Guide 7 is still there at
  // the end, so those that suit the request least are dropped first.
  expect(counts.map(guides => guides?.length)).toEqual([20, 10, 5, 3])
  expect(counts.at(-1)).toContain('Guide 7')

  // Here the refusals don't stop, however much is left out, so the task fails and the error says
  // what took up the most room.
  vendor.next(...Array.from({ length: 9 }, () => tooLong))
  expect(
    await request('ai:dispatch', newTask(), dora.id, 'Write a friendly letter', provider?.id ?? '', 'gpt-4o'),
  ).toMatchObject({ error: expect.stringMatching(/Most of it comes from Dora’s skills/) })
})
