/*
 * Tests the card together with the real conversation and run records, while the bridge to the
 * engine is stubbed. A test sets how a start is answered, lets the chief propose a task, and then
 * plays the engine by sending news through the captured listeners. The run records and the
 * listeners outlive each test, so tests that send news use task ids of their own, from t1 to t3.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type {
  ChiefMessage,
  ComputerUsePushes,
  CuStartRequest,
  CuStartResult,
  CuTaskProposal,
} from '../../../../../contract/index.ts'
import { isWaiting, type ProposedTask } from '../../../../shared/conversation/entry.ts'
import { render } from '../../../../shared/testing.tsx'
import { SaidRow } from '../said/SaidRow.tsx'
import { conversations, drafts } from '../talk/conversations.ts'
import { openConversation } from '../talk/history.ts'
import { sendDraft } from '../talk/turn.ts'
import { CuTaskCard } from './CuTaskCard.tsx'
import { followTasks } from './runs.ts'

/**
 * Explicit, reversible and ungated: proposed as it is, this task starts without a press of the
 * button.
 */
const proposal: CuTaskProposal = {
  id: 'p',
  goal: 'Add the lamp',
  targetApp: 'Stockroom',
  consent: 'explicit',
  effect: 'reversible',
  computedGateDecision: 'would-start-ungated',
  filesystemExpectation: null,
  expectationType: 'exists',
}

// The test's page has no layout.
Element.prototype.checkVisibility = () => false

/**
 * Filled once, when the first test makes followTasks register its callbacks. Later calls return
 * early, so this must not be emptied between tests.
 */
const listeners: Record<string, (payload: object) => void> = {}
const listen = (channel: keyof ComputerUsePushes) => (callback: (payload: never) => void) => {
  listeners[channel] = callback as (payload: object) => void
}
/**
 * Wrapped in act, so that React has drawn the result of the news before the next expectation.
 */
const hear = (channel: keyof ComputerUsePushes, payload: object) =>
  act(async () => listeners[channel]?.(payload))

/**
 * Has to be set by a test before it asks for the task, as there is no default.
 */
let start: (request: CuStartRequest) => Promise<CuStartResult>
let stored: ChiefMessage[]
const starts: CuStartRequest[] = []
beforeEach(() => {
  stored = []
  starts.length = 0
  vi.stubGlobal('tavik', {
    chief: {
      getConfig: async () => ({ agentId: 'kaelo' }),
      getHistory: async () => stored,
      // Each message sent is answered with the same proposal, so its id is p in all tests.
      chat: async () => ({ cuTask: proposal, response: 'I add it.', actions: [] }),
    },
    voice: { getConfig: async () => ({ voiceEnabled: false }) },
    conversation: { replyDue() {} },
    computerUse: {
      getModel: async () => 'claude-sonnet-5',
      availableModels: async () => [],
      // There is nothing to catch up on, so runs come from the news that a test sends.
      getNews: async () => [],
      start: (request: CuStartRequest) => {
        starts.push(request)
        // Looked up at the time of the call, so a test can set its own answer after the stub is in
        // place.
        return start(request)
      },
      // Refuses each time, which lets a test see the reason appear on the card.
      stop: async () => ({ ok: false, reason: 'No computer-use task is running.' }),
      onTaskStarted: listen('cu:taskStarted'),
      onIteration: listen('cu:iteration'),
      onProgress: listen('cu:progress'),
      onActing: listen('cu:acting'),
      onActionPending: listen('cu:actionPending'),
      onTaskPaused: listen('cu:taskPaused'),
      onCapReached: listen('cu:capReached'),
      onTaskResumed: listen('cu:taskResumed'),
      onTaskEnded: listen('cu:taskEnded'),
    },
  })
  // Needs the stubbed bridge, so it comes after it.
  followTasks()
})
afterEach(() => {
  // Otherwise the next test would find the earlier reply, with its task already noted.
  conversations.delete('c')
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** The chief's reply with its card, as the conversation has it now. */
const Reply = () => {
  // Reads through the hook, so the reply is drawn again when the conversation changes.
  const said = conversations.useRecord('c')?.entries.find(({ by }) => by === 'chief')
  return said?.by === 'chief' ? <SaidRow said={said} conversation="c" /> : null
}
/**
 * A control that isn't there is passed over silently, so what follows a press has to be checked.
 */
const press = (page: HTMLElement, id: string) =>
  act(async () => page.querySelector<HTMLElement>(`[data-tvk-control="${id}"]`)?.click())

/**
 * Sends a message, to which the stubbed chief replies with the proposal.
 */
async function ask(): Promise<void> {
  await openConversation('c')
  drafts.set('c', 'Add it')
  await sendDraft('c')
}

// Each row gives what differs in the proposal, what is noted on the task, the words expected, and
// whether the start button is offered. Rows three and four differ in the gate: after a failed
// start, the ungated task is no longer offered, the destructive one still is.
test.each([
  [{}, { taskId: 't0' }, 'started without approval', false],
  [{}, {}, 'approval required before start', true],
  [{}, { error: 'No window.' }, 'did not start', false],
  [{ effect: 'destructive' }, { error: 'No window.' }, 'approval always required', true],
  [{ consent: 'inferred' }, {}, 'INFERRED · REVERSIBLE — approval required before start', true],
  [{ effect: 'destructive' }, {}, 'approval always required (Constitution Guarantee 1)', true],
  [{ effect: 'destructive' }, { taskId: 't0' }, 'started with your approval', false],
  [{ consent: undefined }, {}, 'UNDECLARED — undeclared — fails closed', true],
] as const)('of %j, %j the user reads “%s”', async (declared, task, verdict, isOffered) => {
  const isFree = Object.keys(declared).length === 0
  // Rows that change nothing in the declaration are the ungated ones. The second of them still
  // reads as requiring approval, because it has neither started nor failed.
  const computedGateDecision = isFree ? 'would-start-ungated' : 'would-gate'
  const proposed = { ...proposal, ...declared, computedGateDecision } as CuTaskProposal
  const shown: ProposedTask = { proposal: proposed, ...task }
  // The conversation waits only where there is something to press.
  expect(isWaiting({ id: 'e', at: '', by: 'chief', text: '', task: shown })).toBe(isOffered)
  const { page } = await render(<CuTaskCard conversation="c" task={shown} />)
  // Compared in lower case, since the page holds “inferred · reversible” as declared while the
  // rows write it in capitals.
  expect(page.textContent?.toLowerCase()).toContain(verdict.toLowerCase())
  expect(page.querySelector('[data-tvk-control^="cuTask.approve-start."]') !== null).toBe(isOffered)
})

test.each([
  ['reversible', 'auto', 'Clicks and typing go unasked'],
  ['reversible', 'semi-auto', 'It asks before keys that close or delete'],
  ['read-only', 'auto', 'It asks before it clicks'],
  ['read-only', 'semi-auto', 'It asks before it clicks'],
] as const)('of a %s task, mode %s says “%s”', async (effect, mode, words) => {
  // Gated and without an id, so the card shows the offer with its sentence about the mode. The
  // words expected for semi-auto begin that sentence on macOS and elsewhere alike.
  const task: ProposedTask = {
    proposal: { ...proposal, effect, computedGateDecision: 'would-gate' },
    mode,
  }
  const { page } = await render(<CuTaskCard conversation="c" task={task} />)
  expect(page.textContent).toContain(words)
})

test('a task that needs no approval starts once, however often its conversation is opened', async () => {
  start = async () => ({ ok: true, taskId: 't1', model: 'Sonnet' })
  await ask()
  // The start happens by itself after the reply, so the test waits for it, for up to 20 seconds.
  await vi.waitFor(() => expect(starts).toHaveLength(1), 20_000)
  // The proposal names no mode, so the default of the start is sent.
  expect(starts[0]).toMatchObject({ agentId: 'kaelo', sessionId: 'c', proposalId: 'p', mode: 'supervised' })
  // Creates the run that later gives the reopened card its STOP button.
  await hear('cu:taskStarted', { taskId: 't1', sessionId: 'c', tier: 1, model: 'Sonnet' })

  // Forgets the conversation but not the run, so that opening it again has to rebuild the card
  // from the stored message.
  conversations.delete('c')
  // The stored event carries the task's id. The proposal in it is still ungated, so the count of
  // starts shows that opening alone doesn't begin it anew.
  const event = { type: 'task', goal: proposal.goal, proposal, taskId: 't1', textEnd: 0 } as const
  const message = { id: 'm', sessionId: 'c', inputMode: 'text', createdAt: '2030-01-01T00:00:00Z' }
  stored = [{ ...message, role: 'assistant', content: '', event }]
  await openConversation('c')
  const { page } = await render(<Reply />)
  expect(starts).toHaveLength(1)
  expect(page.querySelector('[data-tvk-control="cuTask.stop"]')).not.toBeNull()
  await press(page, 'cuTask.stop')
  // The refusal is noted as the task's error and drawn on the card.
  expect(page.textContent).toContain('No computer-use task is running.')
})

test('what a task tells before its start is answered counts', async () => {
  // Held back, so that news of the task can arrive before its id is known to the conversation.
  const answer = Promise.withResolvers<CuStartResult>()
  start = () => answer.promise
  await ask()
  const { page } = await render(<Reply />)
  expect(page.textContent).toContain('starting…')
  const detail = 'Task failed to start: no companion program'
  const cost = { iterations: 0, tokensIn: 0, tokensOut: 0, cacheRead: 0, cacheCreation: 0 }
  await hear('cu:taskEnded', { taskId: 't2', state: 'HALTED', detail, expectationResult: null, cost })
  // The end is already recorded under t2, but the card has no id yet by which to find it.
  expect(page.textContent).not.toContain(detail)
  // The id now leads the card to the waiting record, and the end appears without further news.
  await act(async () => answer.resolve({ ok: true, taskId: 't2', model: 'Sonnet' }))
  expect(page.textContent).toContain(`HALTED — ${detail}`)
  expect(page.querySelector('[data-tvk-control="cuTask.stop"]')).toBeNull()
})

test('a start that nothing follows is told, and a late one still counts', async () => {
  // Comes before the start, so that the timeout for its confirmation is set on the fake clock.
  vi.useFakeTimers()
  start = async () => ({ ok: true, taskId: 't3', model: 'Sonnet' })
  await ask()
  const { page } = await render(<Reply />)
  // Exactly the time after which a start without a run is reported as unconfirmed.
  await act(() => vi.advanceTimersByTimeAsync(15_000))
  expect(page.textContent).toContain('did not confirm this task started')
  // The error stays noted, but a run now exists, so the card leaves the proposal and shows the
  // course.
  await hear('cu:taskStarted', { taskId: 't3', sessionId: 'c', tier: 1, model: 'Sonnet' })
  // One step more than the 40 a run keeps: the first falls out, and steps 2 to 41 remain.
  for (let iterationN = 1; iterationN <= 41; iterationN++) {
    await hear('cu:iteration', { taskId: 't3', iterationN, action: { type: 'type' }, outcome: 'dispatched' })
  }
  const steps = () => [...page.querySelectorAll('ol li')].map(({ textContent }) => textContent)
  expect([steps().length, steps()[0], steps().at(-1)]).toEqual([40, '#2type', '#41type'])
  // Sets the open question, which the pause below must clear again.
  await hear('cu:actionPending', { taskId: 't3' })
  expect(page.textContent).toContain('Asks you about its next step, beside Stockroom.')
  await hear('cu:taskPaused', { taskId: 't3', iterationN: 41, actionType: 'type' })
  // News of another task goes to a record of its own, so this card must still name action 41 and
  // not 1.
  await hear('cu:taskPaused', { taskId: 'other', iterationN: 1, actionType: 'key' })
  expect(page.textContent).toContain('(declined action #41: type)')
  expect(page.textContent).not.toContain('beside')
  await hear('cu:taskResumed', { taskId: 't3', note: '' })
  expect(page.textContent).not.toContain('declined action')
})
