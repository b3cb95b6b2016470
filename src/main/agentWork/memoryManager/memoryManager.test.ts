/*
 * Runs the memory manager's pass through its message channel, against local model servers and the
 * test storage. The servers, the handlers and the manager are started once; each test then writes
 * tasks and logs for a new agent, asks for a pass, and reads the flags, the global memory and the
 * prompts that were sent. Storage, preferences and the fake clock are shared, so what a test
 * leaves there is seen by the next. The import without names stands first so that it is evaluated
 * before the modules after it.
 */
import '../../frame/storage/testing.ts'

import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { startVendors } from '../../../../test/vendors/index.ts'
import { withoutMarks } from '../../../contract/workOf.ts'
import { saveMemoryManagerConfig } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID, db, setAppPref } from '../../frame/storage/index.ts'
import { addProviders, setProviders } from '../../models/asking/testing.ts'
import { listProviders, removeProvider } from '../../models/providers/index.ts'
import {
  appendToAgentFile,
  createAgent,
  createChiefAgent,
  deleteAgent,
  logWork,
  readGlobalMemory,
  writeGlobalMemory,
} from '../../records/agents/index.ts'
import { listFindings, registerFindingHandlers } from '../../records/governance/index.ts'
import { createTask, updateTask } from '../../records/tasks/index.ts'
import { listAnomalyFlags } from '../../records/trust/index.ts'
import { rememberTask } from '../memory/index.ts'
import { globalMemory, startAgentMemoryManager } from './index.ts'

const vendors = await startVendors()
const { ollama, openai } = vendors
afterAll(vendors.stop)
setProviders({ vendor: 'ollama', baseUrl: ollama.baseUrl })
registerFindingHandlers()
// Sockets, promises and setImmediate stay real, so requests to the model servers still come to an
// end. This stands before the manager starts, so that a repeat set up there runs on the fake
// clock.
vi.useFakeTimers({ toFake: ['Date', 'setInterval'] })
startAgentMemoryManager()

const tick = () => request('agentMemory:forceTick')
/**
 * A request without messages gives an empty array, which flatMap drops. What the other vendor was
 * asked isn't in here.
 */
const prompts = (): string[] => ollama.asked.flatMap(({ body }) => body?.messages?.[0].content ?? [])
const isAudit = (prompt: string) => prompt.startsWith('You are auditing')

/** A model that flags every entry whose task it isn't shown. */
function strictly(prompt: string): string {
  // The answer repeats the tasks of the prompt, joined by commas, so the global memory shows which
  // entries reached the model.
  if (!isAudit(prompt)) return `Summed up ${prompt.match(/Task: "[^"]*"/g)}`
  // For a log with Task: "Fly to Mars" and no such words after the heading of the real tasks, this
  // answers with one ANOMALY line that quotes the entry.
  const [log = '', tasks = ''] = prompt.split('Real completed tasks')
  const invented = [...log.matchAll(/Task: "(.*)"/g)].filter(([, task = '']) => !tasks.includes(task))
  return (
    invented.map(([entry]) => `ANOMALY: \`${entry}\` | REASON: No such task`).join('\n') || 'NO_ANOMALIES'
  )
}

let ada = ''
beforeEach(() => {
  ada = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '', color: '' }).id
  ollama.asked.length = 0
  ollama.always(({ body }) => strictly(body.messages[0].content))
  return () => void deleteAgent(ada)
})

function work(text: string): void {
  // A minute passes first, so each entry is later than the one before it. The newest-first order
  // in the synthesis rests on that.
  vi.advanceTimersByTime(60_000)
  const { id } = createTask({ workspaceId: DEFAULT_WS_ID, text, agentId: ada, agentName: '', agentColor: '' })
  const now = new Date().toISOString()
  updateTask(id, { status: 'done', startedAt: now, completedAt: now })
  logWork(ada, text)
}

const flagged = () => listAnomalyFlags('open').map(({ flaggedEntry }) => flaggedEntry)

test('of many entries only the invented one is flagged, and kept from the summary until the user resolves it', async () => {
  // With the invented entry there are 61, one more than NEWEST. As a flagged entry takes no place
  // among the sixty, every pond still gets into the summary.
  for (let n = 0; n < 60; n++) work(`Count\nthe otters of pond ${n}, ${'carefully '.repeat(30)}`)
  db.run("UPDATE tasks SET meta = '{' WHERE text LIKE '%pond 59,%'")
  logWork(ada, 'Fly to Mars')
  await tick()
  expect(flagged()).toEqual(['Task: "Fly to Mars"'])
  expect(readGlobalMemory()).toMatch(/^# Global Memory\n\*Synthesized .*\*\n\nSummed up .*pond 59/)
  expect(readGlobalMemory()).not.toContain('Mars')
  expect(prompts().every(prompt => prompt.length < 30_000)).toBe(true)

  await tick()
  // Still the audit and the synthesis of the first pass, as the material has kept its hash.
  // Resolving the flag lets the entry into the material, so the next pass asks once more: the
  // third prompt.
  expect(prompts()).toHaveLength(2)
  await request('anomalyFlag:resolve', listAnomalyFlags('open')[0]?.id ?? '')
  await tick()
  expect(prompts()).toHaveLength(3)
  expect(readGlobalMemory()).toContain('Mars')
  expect(listFindings(DEFAULT_WS_ID, { status: 'open' })).toEqual([])
})

test('agents without a provider in common are summed up apart, and nobody twice', async () => {
  const [paid] = addProviders({ vendor: 'openai', baseUrl: openai.baseUrl })
  const [local] = listProviders()
  const [bea, cleo] = [paid, local].map(provider => {
    const aiPermissions = {
      allowedTools: [],
      allowedProviderIds: [provider?.id ?? ''],
      maxTokensPerTask: 1000,
    }
    return createAgent({ workspaceId: DEFAULT_WS_ID, name: 'New', icon: '', color: '', aiPermissions }).id
  })
  logWork(bea ?? '', 'Paint')
  logWork(cleo ?? '', 'Count')
  // The first answer goes to the audit, the 500 to the synthesis of the same provider. The other
  // group is summed up all the same.
  openai.next('NO_ANOMALIES', { status: 500 })
  openai.always(({ body }) => strictly(body.messages[0].content))
  ollama.next('NO_ANOMALIES')
  await expect(tick()).rejects.toThrow('500')
  expect(readGlobalMemory()).toMatch(/Summed up Task: "Count"$/)
  await tick()
  expect(readGlobalMemory()).toMatch(/Summed up Task: "Paint"\n\nSummed up Task: "Count"$/)
  const withoutCleo = withoutMarks(globalMemory(), [cleo ?? ''])
  expect(withoutCleo).toContain('Paint')
  expect(withoutCleo).not.toContain('Count')
  // A user corrects the file, and another program writes its line ends.
  const summary = readGlobalMemory()
  // Cleo's part no longer stands there to the letter, so globalMemory marks the changed line with
  // the agents of the parts that it can't find. That keeps it out wherever Cleo's work is left
  // out.
  writeGlobalMemory(summary.replace('"Count"', '"Counts"').replaceAll('\n', '\r\n'))
  const corrected = withoutMarks(globalMemory(), [cleo ?? ''])
  expect(corrected).toContain('Paint')
  expect(corrected).not.toContain('Count')
  writeGlobalMemory(summary)
  expect(prompts().map(isAudit)).toEqual([true, false])
  expect(JSON.stringify(ollama.asked)).not.toContain('Paint')
  expect(JSON.stringify(openai.asked)).not.toContain('Count')

  logWork(bea ?? '', 'Draw')
  logWork(cleo ?? '', 'Add')
  // Bea's group fails again, but a part with the same workOf is stored, so its former text stays
  // beside Cleo's new one.
  openai.next('NO_ANOMALIES', { status: 500 })
  ollama.next('NO_ANOMALIES')
  await expect(tick()).rejects.toThrow('500')
  expect(readGlobalMemory()).toMatch(/Summed up .*"Add"/)
  expect(readGlobalMemory()).toContain('Summed up Task: "Paint"')
  for (const id of [bea, cleo]) deleteAgent(id ?? '')
  removeProvider(paid?.id ?? '')
})

test('no model is asked about empty logs, what the chief did, or remarks without a date', async () => {
  const chief = createChiefAgent('Kaelo', 'warm')
  await tick()
  expect(prompts()).toEqual([])
  appendToAgentFile(chief.id, 'Memory.md', '- 2026-03-04 09:05 — Created an agent')
  appendToAgentFile(ada, 'Memory.md', '---\nThe user likes short answers.')
  await tick()
  expect(prompts().map(isAudit)).toEqual([false])
  expect(prompts()[0]).toContain('Created an agent')
})

test.each([
  ['prose', 'All of it looks fine to me.', "didn't say whether"],
  ['nothing but a refusal', { status: 500 }, ''],
])(
  'a model that answers with %s: the user reads it, and the entries are looked at again',
  async (_name, answer, why) => {
    logWork(ada, 'Fly to Mars')
    ollama.always(answer)
    await expect(tick()).rejects.toThrow(why)
    expect(flagged()).toEqual([])
    ollama.always(({ body }) => strictly(body.messages[0].content))
    await tick()
    expect(flagged()).toEqual(['Task: "Fly to Mars"'])
    // The list of open flags isn't limited to one agent, so a flag left open could turn up in
    // later tests.
    await request('anomalyFlag:resolve', listAnomalyFlags('open')[0]?.id ?? '')
  },
)

test('a model that answers in its own words is asked twice about the same work, not every hour', async () => {
  work('Count')
  ollama.always(({ body }) =>
    isAudit(body.messages[0].content) ? 'No anomalies found.' : strictly(body.messages[0].content),
  )
  await expect(tick()).rejects.toThrow("didn't say whether")
  for (let hour = 0; hour < 3; hour++) await tick()
  expect(prompts().filter(isAudit)).toHaveLength(2)
})

test('a model that comes to no answer is asked twice for the same audit and the same summary, not every hour', async () => {
  work('Count')
  await tick()
  const before = readGlobalMemory()
  work('Feed')
  ollama.asked.length = 0
  ollama.always({ cutOff: true })
  await expect(tick()).rejects.toThrow('before it wrote an answer')
  // Four passes make two audits and two syntheses. At the second failure the tries reach
  // MOST_TRIES, so it is logged instead of thrown, and later passes don't ask. A new entry changes
  // the hash, and with it the count starts anew.
  for (let hour = 0; hour < 3; hour++) await tick()
  expect(prompts().map(isAudit)).toEqual([true, false, true, false])
  expect(readGlobalMemory()).toBe(before)
  work('Clean')
  ollama.always(({ body }) => strictly(body.messages[0].content))
  await tick()
  expect(readGlobalMemory()).toMatch(/"Feed".*"Clean"/)
})

test('what was judged, or too old for it, isn’t called invented once the bin is emptied', async () => {
  for (let n = 0; n < 160; n++) work(`Count pond ${n}`)
  await tick()
  db.exec('DELETE FROM tasks')
  for (let hour = 0; hour < 3; hour++) await tick()
  expect(flagged()).toEqual([])
})

test('an anomaly that no entry tells of, or all of them, is the model’s own invention', async () => {
  work('Count')
  work('Feed')
  ollama.always(
    'ANOMALY: Outcome: done | REASON: Hm\nANOMALY: Robbed a bank | REASON: Bad\nANOMALY: no reason',
  )
  await tick()
  expect(flagged()).toEqual([])
})

test('pausing stops a pass before its next request, and notes wait, too', async () => {
  saveMemoryManagerConfig({ onboardingComplete: true })
  work('Count')
  ollama.always(() => {
    // The answer itself pauses the manager. The audit under way still ends, and attempt then skips
    // the synthesis and the notes.
    setAppPref('system_agents_paused', 'all')
    return 'NO_ANOMALIES'
  })
  await tick()
  const note = { taskId: 't', agentName: 'Ada', agentId: ada, taskText: 'Count', provider: '' }
  rememberTask({ ...note, result: 'Seven' })
  await expect(tick()).rejects.toThrow('Dadoz is paused')
  expect(prompts().map(isAudit)).toEqual([true])

  setAppPref('system_agents_paused', '')
  ollama.always('{"summary":"Seven"}')
  await tick()
  expect(prompts().at(-1)).toContain('Result: "Seven"')
})

test('a pass falls due every hour', async () => {
  work('Count')
  await tick()
  work('Feed')
  // Seventy minutes are past the period of sixty. The pass then goes on in real time, hence the
  // poll.
  vi.advanceTimersByTime(70 * 60_000)
  await expect.poll(() => prompts().filter(isAudit)).toHaveLength(2)
})
