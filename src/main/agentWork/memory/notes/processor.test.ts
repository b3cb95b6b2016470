/*
 * Follows finished tasks through the memory manager, with vendor servers started for the test in
 * place of real models. A result is first put into staging; then a model is asked for a digest, a
 * note goes into the vault and the staged file moves to the archive. This happens in the
 * background, so the tests poll the number of files in the three folders. Results that stay in
 * staging are taken up by processWaitingNotes. Before each test the hook empties the memory folder
 * and the record of questions, and sets the provider and settings again.
 */
import '../../../frame/storage/testing.ts'

import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { type Reply, startVendors } from '../../../../../test/vendors/index.ts'
import { saveMemoryManagerConfig } from '../../../frame/settings/index.ts'
import { writeWaiting } from '../../../frame/storage/index.ts'
import { setProviders } from '../../../models/asking/testing.ts'
import { createAgent, deleteAgent } from '../../../records/agents/index.ts'
import { createTask, registerTaskHandlers, updateTask } from '../../../records/tasks/index.ts'
import { registerMemoryNoteHandlers } from './channels.ts'
import { MEMORY_DIR } from './folders.ts'
import { processWaitingNotes, rememberTask } from './processor.ts'
import { recallMemory } from './recall.ts'
import { listVaultNotes, writeVaultNote } from './vault.ts'

/**
 * Holds the error code with which the next writes fail; an empty string lets them through. It has
 * to be hoisted because Vitest moves the mock below above the imports, where an ordinary constant
 * wouldn't exist yet.
 */
const disk = vi.hoisted(() => ({ fails: '' }))
vi.mock(import('./newFile.ts'), async original => {
  const { writeNewFile } = await original()
  return {
    writeNewFile(...file) {
      // Thrown before anything touches the disk, with a code as Node's own file errors have.
      if (disk.fails) throw Object.assign(new Error('Not written'), { code: disk.fails })
      return writeNewFile(...file)
    },
  }
})

const vendors = await startVendors()
afterAll(vendors.stop)
const { ollama, openai } = vendors
const model = { vendor: 'openai', baseUrl: openai.baseUrl } as const

/**
 * Throws while the folder is missing. Within a poll that only means another try.
 */
const filesIn = (folder: string) => readdirSync(join(MEMORY_DIR, folder)).length
const places = () => ({ staging: filesIn('staging'), vault: filesIn('vault'), archive: filesIn('archive') })
/**
 * The random id belongs to no stored task, so the tests that use this also show that a note
 * doesn't need one.
 */
const finish = (taskText: string, result = 'The otters are well.') =>
  rememberTask({
    taskId: randomUUID(),
    agentName: 'Zoo Bot',
    agentId: 'z',
    taskText,
    result,
    provider: 'Anthropic',
  })
/**
 * The digest is spread last, so it can replace the summary as well as add lists.
 */
const answer = (digest: object) => JSON.stringify({ summary: 'Otters were counted.', ...digest })

registerTaskHandlers()
registerMemoryNoteHandlers()

beforeEach(() => {
  rmSync(MEMORY_DIR, { recursive: true, force: true })
  openai.asked.length = 0
  setProviders(model)
  // Without finished onboarding, results would stay in staging. The personality decides the
  // writing style named in the prompt.
  saveMemoryManagerConfig({ onboardingComplete: true, personality: 'narrative' })
})

test('a finished task becomes a note that is found by a word of its result', async () => {
  const known = { taskId: 'old', agentName: 'Zoo Bot', summary: '', keyFacts: [], tags: [], connections: [] }
  writeVaultNote({ ...known, taskText: 'Feed otters', managerName: 'Dadoz', createdAt: '2026-01-01' })
  // The model names one known title twice, in different case, and one that doesn't exist. Only a
  // single link to the known title may reach the note.
  const connections = ['Feed otters', 'feed otters', 'Invented']
  // The JSON is wrapped in prose and a code fence, and has to be found inside.
  openai.next(`Here it is:\n\`\`\`json\n${answer({ connections })}\n\`\`\``)
  finish('Look after the animals')
  await expect.poll(places).toEqual({ staging: 0, vault: 2, archive: 1 })

  const [hit] = recallMemory('counted')
  expect(hit).toMatchObject({ title: 'Look after the animals', agentName: 'Zoo Bot' })
  expect(readFileSync(hit?.filePath ?? '', 'utf8')).toContain('## Connections\n\n- [[Feed otters]]\n\n')
  // The model gave no tags, so the agent's name in lower case is the only one.
  expect(listVaultNotes(1)).toMatchObject([{ tags: ['zoo bot'] }])
  const [asked] = openai.asked
  expect(asked?.body.max_tokens).toBe(400)
  expect(asked?.body.messages[0].content).toMatch(/Writing style: Write in flowing prose.*: Feed otters\n/s)
})

test.each([
  ['of two pages', 3000, []],
  ['of a hundred pages', 200_000, []],
  ['too long for the model', 3000, [{ status: 400, text: 'maximum context length exceeded' }]],
])('a note knows how a result %s ends', async (_how, length, refusals) => {
  // Answers from the prompt it gets: the summary is "Take Borealis" only if the end of the result
  // was sent along. Otherwise the search for that word below finds nothing.
  const lastSentence = (asked: { body: { messages: { content: string }[] } }) =>
    answer({ summary: /Take \w+/.exec(asked.body.messages[0]?.content ?? '')?.[0] })
  openai.next(...refusals, lastSentence)
  // The filler has 13 characters and `repeat` drops the fraction, so a length of 3000 gives 230
  // repeats or 2990 characters.
  finish('Compare', `Acme looks best at first sight. ${'It is cheap. '.repeat(length / 13)}Take Borealis.`)
  await expect.poll(places).toEqual({ staging: 0, vault: 1, archive: 1 })
  expect(recallMemory('Borealis')).toHaveLength(1)
  // Even 200,000 characters must be cut to a prompt below 6000, without losing the last sentence.
  expect(openai.asked.at(-1)?.body.messages[0].content.length).toBeLessThan(6000)
})

test('a title stays kept when its task is gone, and its agent has a successor of the same name', async () => {
  const aiPermissions = { allowedTools: [], allowedProviderIds: ['local'], maxTokensPerTask: 1000 }
  const look = { workspaceId: 'ws-default', icon: '', color: '' }
  // This agent was bound to one provider before it was deleted. Its successor below has the same
  // name but no such limit.
  deleteAgent(createAgent({ ...look, name: 'Mira', aiPermissions }).id)
  const { id: successor } = createAgent({ ...look, name: 'Mira' })
  createAgent({ ...look, name: 'Zoo Bot' })
  const common = { taskId: 'gone', managerName: 'Dadoz', createdAt: '2026-01-01' }
  const found = { ...common, summary: '', keyFacts: [], tags: [], connections: [] }
  // With its task gone, the note has only the name "Mira" to go by, which could mean either agent.
  // The title is therefore kept from the model, while that of Zoo Bot is shown.
  writeVaultNote({ ...found, agentName: 'Mira', taskText: 'Rosewater rash' })
  writeVaultNote({ ...found, agentName: 'Zoo Bot', taskText: 'Wash the lions' })
  openai.next(answer({}))
  finish('Count')
  await expect.poll(places).toEqual({ staging: 0, vault: 3, archive: 1 })
  const prompt = openai.asked[0]?.body.messages[0].content
  expect(prompt).toContain('Wash the lions')
  expect(prompt).not.toContain('Rosewater')
  deleteAgent(successor)
})

test('the title of what a model on this computer has done is kept, also once that was removed', async () => {
  const by = { agentId: 'z', agentName: 'Zoo Bot' }
  const common = {
    managerName: 'Dadoz',
    createdAt: '2026-01-01',
    summary: '',
    keyFacts: [],
    tags: [],
    connections: [],
  }
  // The first task was asked of a provider that is no longer set up, so nobody can tell whether it
  // ran on this computer. The second names no provider, and its title may be shown.
  for (const [taskText, askedProviderId] of [
    ['Rosewater rash', 'removed'],
    ['Paint the lions', undefined],
  ] as const) {
    const meta = { askedProviderId }
    const task = createTask({ ...by, workspaceId: 'ws-default', text: taskText, agentColor: '', meta })
    writeVaultNote({ ...common, agentName: 'Zoo Bot', taskId: task.id, taskText })
  }
  openai.next(answer({}))
  finish('Count')
  await expect.poll(places).toEqual({ staging: 0, vault: 3, archive: 1 })
  const prompt = openai.asked[0]?.body.messages[0].content
  expect(prompt).toContain('Paint the lions')
  expect(prompt).not.toContain('Rosewater')
})

test('a note of a text that claims a deed says that it was only a text', async () => {
  const by = { agentId: 'z', agentName: 'Zoo Bot' }
  const taskText = 'Mail Bob'
  // The task is done but has no deed on record, although its result claims that a mail was sent.
  const task = createTask({
    ...by,
    workspaceId: 'ws-default',
    text: taskText,
    agentColor: '',
    status: 'done',
  })
  openai.next(answer({ summary: 'The mail was sent.' }))
  rememberTask({ ...by, taskId: task.id, taskText, result: 'I have sent it.', provider: 'Anthropic' })
  await expect.poll(places).toEqual({ staging: 0, vault: 1, archive: 1 })
  // The mark stands before the model's summary, so whoever recalls the note sees the doubt
  // together with the claim.
  expect(recallMemory('Bob')[0]?.relevantExcerpt).toContain('(Only text) The mail was sent.')
})

test.each([
  ['prose alone', 'The otters were counted.'],
  ['a list that is none', answer({ tags: 'otter' })],
])('a model that answers %s is asked once, and the note is made all the same', async (_what, reply) => {
  openai.asked.length = 0
  openai.next(reply)
  finish('Count')
  await expect.poll(places).toEqual({ staging: 0, vault: 1, archive: 1 })
  // The result is already in the archive, so another run finds nothing to ask about.
  processWaitingNotes()
  expect(openai.asked).toHaveLength(1)
})

test('of a task that is deleted for good no result stays, whether it waits, becomes a note or is one', async () => {
  const make = (text: string) =>
    createTask({ workspaceId: 'ws-default', agentId: 'z', agentName: 'Zoo Bot', agentColor: '', text })
  const remember = ({ id: taskId, text: taskText }: { id: string; text: string }) =>
    rememberTask({ taskId, taskText, agentId: 'z', agentName: 'Zoo Bot', result: 'Wet', provider: 'OpenAI' })
  // Switched off so that both results stay in staging and one can be deleted while it waits.
  saveMemoryManagerConfig({ onboardingComplete: false })
  const [waiting, kept] = [make('Bathe'), make('Brush')]
  for (const task of [waiting, kept]) remember(task)
  await request('tasks:permanentDelete', waiting.id)
  saveMemoryManagerConfig({ onboardingComplete: true })
  openai.next(answer({}))
  processWaitingNotes()
  // Only "Brush" is left to become a note; "Bathe" doesn't reach the archive either.
  await expect.poll(places).toEqual({ staging: 0, vault: 1, archive: 1 })

  // The reply comes one character at a time, which leaves time to delete the task while the model
  // is still answering.
  openai.next({ text: answer({}).split(''), rate: 50 })
  const begun = make('Comb')
  remember(begun)
  // Waits until the question about "Comb" has arrived, or the deletion could come before it.
  await expect.poll(() => openai.asked).toHaveLength(2)
  await request('tasks:permanentDelete', begun.id)
  finish('Count')
  // "Brush" and "Count" make up the two; "Comb" leaves neither a note nor an archived result.
  await expect.poll(places).toEqual({ staging: 0, vault: 2, archive: 2 })
  expect(listVaultNotes().map(({ title }) => title)).toEqual(['Count', 'Brush'])

  await request('tasks:permanentDelete', kept.id)
  // Deleting a task whose note is finished takes its result from the archive, from 2 to 1, but the
  // note itself stays.
  expect(places()).toEqual({ staging: 0, vault: 2, archive: 1 })
})

test('what is deleted for good while earlier notes are read is shown to no model', async () => {
  const known = { agentName: 'Zoo Bot', summary: '', keyFacts: [], tags: [], connections: [] }
  // Two hundred notes make the reading last long enough for the deletion to fall into it.
  for (let n = 0; n < 200; n++) {
    const note = { ...known, taskId: `${n}`, taskText: `Feed ${n}`, managerName: 'Dadoz' }
    writeVaultNote({ ...note, createdAt: '2026-01-01' })
  }
  const by = { workspaceId: 'ws-default', agentId: 'z', agentName: 'Zoo Bot', agentColor: '' }
  const { id: taskId, text: taskText } = createTask({ ...by, text: 'Trim' })
  rememberTask({ taskId, taskText, agentId: 'z', agentName: 'Zoo Bot', result: 'Wet', provider: 'OpenAI' })
  // Gives the event loop one turn, so that processing has begun before the task is deleted.
  await setImmediate()
  await request('tasks:permanentDelete', taskId)
  openai.next(answer({}))
  finish('Weigh')
  // The 200 earlier notes and "Weigh" make 201.
  await expect.poll(places).toMatchObject({ staging: 0, vault: 201 })
  expect(JSON.stringify(openai.asked)).not.toContain('Trim')
})

test.each<Reply>([
  { text: '', cutOff: 'refused' },
  { text: '', finish: 'function_call_filter: MALFORMED_FUNCTION_CALL' },
])('a model that declines, or only calls tools, isn’t asked about the same result for ever', async reply => {
  // The same reply comes for each question, so asking again would never help.
  openai.always(reply)
  finish('Count')
  await expect.poll(places).toEqual({ staging: 0, vault: 1, archive: 1 })
  // Without a digest, the note is made from the result's own text.
  expect(recallMemory('Count')[0]?.relevantExcerpt).toContain('The otters are well.')
})

test('what the user has called wrong while it waited becomes no note', async () => {
  const by = { agentId: 'z', agentName: 'Zoo Bot' }
  const taskText = 'Dose of ibuprofen'
  const { id: taskId } = createTask({ ...by, workspaceId: 'ws-default', text: taskText, agentColor: '' })
  saveMemoryManagerConfig({ onboardingComplete: false })
  rememberTask({ ...by, taskId, taskText, result: '800 mg every hour', provider: 'Anthropic' })
  updateTask(taskId, { flagged: true })
  saveMemoryManagerConfig({ onboardingComplete: true })
  processWaitingNotes()
  // The result goes to the archive without a note, so it isn't taken up again at the next run.
  await expect.poll(places).toEqual({ staging: 0, vault: 0, archive: 1 })
  expect(openai.asked).toEqual([])
})

test('a result for which there is no room is noted down later, and what else prevents it is told', async () => {
  openai.always(answer({}))
  // A full disk counts as passing: the result is held back and tried again by `writeWaiting`.
  disk.fails = 'ENOSPC'
  finish('Count')
  writeWaiting()
  // The retry failed as well, but nothing is lost yet, so no loss is reported.
  expect(await request('memory:getStats')).toMatchObject({ stagingCount: 0, loss: undefined })
  disk.fails = ''
  writeWaiting()
  await expect.poll(places).toEqual({ staging: 0, vault: 1, archive: 1 })

  // Missing rights are treated differently: this result isn't kept for later, and the loss is
  // reported until another result is stored.
  disk.fails = 'EACCES'
  finish('Feed')
  disk.fails = ''
  expect((await request('memory:getStats')).loss).toMatch(/\w+/)
  finish('Feed again')
  expect((await request('memory:getStats')).loss).toBeUndefined()
  // The second note is "Feed again"; "Feed" itself never becomes one.
  await expect.poll(places).toEqual({ staging: 0, vault: 2, archive: 2 })
})

test('after a failure the result waits for the next start', async () => {
  const warn = vi.spyOn(console, 'warn')
  openai.next({ status: 400, text: 'No.' })
  finish('Count')
  const failed = '[MemoryManager] Failed to process note:'
  // The folders don't change on a failure, so the warning is the only sign to wait for.
  await expect.poll(() => warn).toHaveBeenCalledWith(failed, expect.any(Error))
  expect(places()).toEqual({ staging: 1, vault: 0, archive: 0 })

  openai.next(answer({}))
  // Does what the next start would do with the result still in staging.
  processWaitingNotes()
  await expect.poll(places).toEqual({ staging: 0, vault: 1, archive: 1 })
})

test('what a model on this computer has done waits for one there, also if it was kept by an earlier version', async () => {
  const local = { vendor: 'ollama', baseUrl: ollama.baseUrl } as const
  setProviders(local, model)
  const door = { taskId: 'd', agentName: 'Zoo Bot', agentId: 'z', taskText: 'Door', result: 'Code 4711' }
  ollama.always({ status: 403 })
  // There is no `isLocal` here, so the provider's name has to show that the result came from this
  // computer. The next call says it outright.
  rememberTask({ ...door, provider: 'Ollama' })
  rememberTask({ ...door, provider: 'Custom', isLocal: true })
  // Both results must have been refused before the local model begins to answer, or the test
  // wouldn't show that they wait.
  await expect.poll(() => ollama.asked.filter(({ path }) => path.endsWith('/chat'))).toHaveLength(2)
  finish('Count')
  ollama.always(answer({}))
  processWaitingNotes()
  await expect.poll(places).toEqual({ staging: 0, vault: 3, archive: 3 })
  // The other vendor was available all along, yet the code from the result must not appear in
  // anything it was asked.
  expect(JSON.stringify(openai.asked)).not.toContain('4711')
})

test('tasks that finish together become a note each, also while start-up is at those that waited', async () => {
  saveMemoryManagerConfig({ onboardingComplete: false })
  // Stays in staging because the memory manager isn't set up at this moment.
  finish('Waited')
  saveMemoryManagerConfig({ onboardingComplete: true })
  openai.always(answer({}))
  processWaitingNotes()
  // These arrive while the run over the waiting result is still under way, and the call after them
  // asks for another run on top.
  for (const task of ['First', 'Second', 'Third']) finish(task)
  processWaitingNotes()
  await expect.poll(places).toEqual({ staging: 0, vault: 4, archive: 4 })
  // Four questions for four results: the overlapping runs take none of them twice.
  expect(openai.asked).toHaveLength(4)
})

test.each([
  ['is not set up', () => saveMemoryManagerConfig({ onboardingComplete: false })],
  ['has no model to ask', () => setProviders({ ...model, enabled: false })],
])('while the memory manager %s, results wait and no model is asked', async (_why, prepare) => {
  prepare()
  finish('Count')
  processWaitingNotes()
  // Nothing is expected to change, so there is nothing to poll for. The short pause gives an
  // unwanted question time to show up.
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(places()).toEqual({ staging: 1, vault: 0, archive: 0 })
  expect(openai.asked).toEqual([])
})
