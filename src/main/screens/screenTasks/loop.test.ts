/*
 * Runs whole tasks on a simulated desktop with a scripted model, and checks what was done, what
 * the model was told and what the user was asked. desk is the state that the adapter reads and
 * changes; its after hook lets a test alter the world right after an act. modelThat plays one turn
 * for each call and gathers the observations in seen, while run carries a task to its end and
 * reads the outcome from the database. beforeEach resets desk, seen, asked and answer; a test that
 * sets question, a timer or a spy has to clear it itself.
 */
import { runComputerUseTask } from './loop.ts'
import {
  getActiveTaskInfo,
  initTopologyGuard,
  isTaskActive,
  signalPausedTask,
  stopActiveTask,
} from './task.ts'
import '../../frame/storage/testing.ts'

import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { BrowserWindow, globalShortcut, screen } from '../../../../test/electron.ts'
import type { AppPermission, CuAction, CuTaskProposal, ScreenRect } from '../../../contract/index.ts'
import type { PlatformAdapter } from '../../frame/desktopAccess/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { setComputerUseEnabled } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { createAgent, updateAgent } from '../../records/agents/index.ts'
import {
  deleteChiefSession,
  eventMessage,
  insertChiefMessage,
  listChiefMessages,
} from '../../records/conversations/index.ts'
import { checkComputerUseDispatch } from '../../records/governance/index.ts'
import type { ApprovalDecision, ApprovalPayload, CuDecision, CuModelAdapter, CuObservation } from './types.ts'

const APP = 'com.stockroom'
const MAIN = { title: 'Articles', bounds: { x: 100, y: 100, width: 400, height: 300 }, isOnscreen: true }
/**
 * The place in this list is the control's ref. Two names are the same, one holds a no-break space
 * and an invisible mark, and one writes its Ü as two characters, so that the tests can compare
 * what the model reads with what is listed.
 */
const CONTROLS = ['Save', 'Delete', 'Delete', 'Nom\u00a0\u200e:', 'U\u0308bung.pdf']
/**
 * Lies exactly where MAIN does, so only the title tells them apart.
 */
const OTHER = { ...MAIN, title: 'Invoices' }

/** The user's desktop, as far as a task can see and change it. */
const desk = {
  app: APP,
  front: APP,
  windows: [MAIN],
  /** Whether the page was scrolled after the model's last look at it. */
  isScrolled: false,
  /** Whether something in the window changes all the time, beside what the task works at. */
  hasBanner: false,
  /** The page in front, if the application is a browser that tells. */
  address: null as string | null,
  done: [] as string[],
  /** Called after each thing that the task has done. */
  after: (_what: string): unknown => undefined,
}

/**
 * Records first and calls the hook afterwards: a hook finds the act in desk.done already, and a
 * stop that it sets off can't take the act back.
 */
async function does(what: string): Promise<void> {
  desk.done.push(what)
  desk.after(what)
}

/**
 * Reports a pointer that has arrived exactly: a delta of 0 never counts as a miss.
 */
async function lands(what: string, x: number, y: number) {
  await does(`${what} ${x},${y}`)
  return { requested: { x, y }, observed: { x, y }, delta: 0 }
}

const adapter = {
  listTargets: async () => [{ appId: desk.app, name: 'Stockroom', pid: 1, windows: desk.windows }],
  activateTarget: async () => {
    // Brings the default application to the front, not the one that was asked for. A test with
    // another application has to set desk.front itself.
    desk.front = APP
    return { ok: true, measuredFrontmost: APP }
  },
  getFrontmost: async () => ({ appId: desk.front, appName: desk.front }),
  getKeyWindow: async () => ({ appId: desk.front, title: desk.windows[0]?.title ?? '' }),
  // By default the field with the keys can't be read, so a text is held back only by what the
  // pictures show. One test puts a readable field in its place.
  getFocusedElement: async () => ({ supported: false }),
  getModalState: async () => ({ supported: true, modal: false, detail: '' }),
  // The listing in each element is what makes the dispatcher press it through performOnElement and
  // not through the browser.
  snapshotElements: async () => ({
    ok: true,
    elements: CONTROLS.map((name, ref) => ({ ref, role: 'AXButton', name, enabled: true, listing: 1 })),
  }),
  performOnElement: async (_app, { ref, name }, action, text = '') => {
    // Without a text, trim takes away the last space: a press on the first control is recorded as
    // 'press 0 Save'.
    await does(`${action} ${ref} ${name} ${text}`.trim())
    return { ok: true, performed: action }
  },
  // Turns up as expect in the question about a click that the model gave by coordinates alone.
  nameAt: async () => 'Delete all',
  startDispatcher: async () => {},
  stopDispatcher: async () => {},
  dispatchClick: async (x, y) => lands('click', x, y),
  dispatchMove: async (x, y) => lands('move', x, y),
  dispatchDrag: async (x, y, x2, y2) => lands(`drag ${x},${y}`, x2, y2),
  dispatchScroll: async (x, y, dx, dy) => does(`scroll ${x},${y} by ${dx},${dy}`),
  dispatchType: async (text, { signal } = {}) => {
    await does(text)
    // If the hook has stopped the task, typing fails here like a real one that is broken off, but
    // the text stands in desk.done all the same.
    signal?.throwIfAborted()
  },
  dispatchKey: async key => {
    await does(key)
    return { ok: true }
  },
} satisfies Partial<PlatformAdapter>

const size = { width: 1280, height: 800 }
/**
 * With a ratio and a scale of 1 and the origin at (0,0), the model's coordinates are those of the
 * desktop, and a test can use the same numbers on both sides.
 */
const transform = {
  ratio: 1,
  scaleFactor: 1,
  displayOrigin: { x: 0, y: 0 },
  modelSpaceDims: size,
  physicalDims: size,
  mechanism: 'screencapture',
} as const

// Vitest lifts these mocks above the imports, so they hold for the loop although it is imported
// first. adapter is read only when getPlatformAdapter is called, by which time it has its value.
vi.mock(import('../../frame/desktopAccess/index.ts'), async original => ({
  ...(await original()),
  getPlatformAdapter: () => adapter as Partial<PlatformAdapter> as PlatformAdapter,
  captureForModel: async () => ({ screenshotB64: '', transform, latencyMs: 0 }),
  smallPicture: async () => '',
  // isScrolled makes both comparisons fail. hasBanner spoils only that of the whole window, so a
  // click can still find its spot unchanged while a text, which has no spot, can't.
  isSameSpot: () => !desk.isScrolled,
  isSameWindow: () => !desk.isScrolled && !desk.hasBanner,
}))

vi.mock(import('../../services/browser/index.ts'), async original => ({
  ...(await original()),
  addressInFront: async () => desk.address,
}))

/** What the user is asked, and answers. */
const asked: ApprovalPayload[] = []
/**
 * Called at the moment the question is shown, after it was added to asked. So it can also change
 * the desk or stop the task while the user seems to think.
 */
let answer: (question: ApprovalPayload) => ApprovalDecision | Promise<ApprovalDecision>
vi.mock(import('./approval.ts'), async original => ({
  ...(await original()),
  showApproval: (question: ApprovalPayload, _beside: ScreenRect) => {
    asked.push(question)
    // Promise.resolve takes a ready decision as well as a promise, even one that never settles.
    return { decision: Promise.resolve(answer(question)), displayId: 1 }
  },
  closeApproval: () => {},
}))
vi.mock(import('./actingLine.ts'), () => ({
  showActingLine: () => {},
  hideActingLine: () => {},
  closeActingLine: () => {},
}))
/** The question of an agent that stands above all. */
let question: BrowserWindow | null = null
vi.mock(import('../../frame/window/index.ts'), async original => ({
  ...(await original()),
  openMainWindow: () => {},
  // Looks at the variable on each call, so that a test can make the window appear and go while the
  // task runs.
  questionsInFront: () => (question ? [question as never] : []),
}))

/** Everything that the model was shown. */
let seen: CuObservation[]

/**
 * A turn is a list of actions, a whole decision, or a function for a model that fails or hangs.
 * Once the turns are used up, the model says that it is done, so two turns of actions make three
 * iterations.
 */
function modelThat(...turns: (readonly CuAction[] | CuDecision | (() => Promise<never>))[]): CuModelAdapter {
  return {
    capabilities: () => ({
      grounding: 'native-coordinates',
      maxImageDim: 1280,
      costClass: 'frontier',
      modelLabel: 'Model',
      modelId: 'model',
      tier: 1,
    }),
    setAbort: () => {},
    startTask: () => {},
    usage: () => ({ tokensIn: seen.length, tokensOut: 0, cacheRead: 0, cacheCreation: 0 }),
    async nextAction(observation) {
      // Tests that wrap nextAction look at seen.length before this line runs: 0 means the first
      // look, 1 the second.
      seen.push(observation)
      const turn = turns.shift() ?? { done: true, result: 'Done.' }
      if (typeof turn === 'function') return turn()
      // A list has a length and a decision hasn't, which is how the two are told apart.
      return 'length' in turn ? { actions: turn, rationale: 'Because.' } : (turn as CuDecision)
    },
  }
}

let count = 0

async function run(model: CuModelAdapter, spec: object = {}) {
  // A new id for each run keeps the rows of several tasks in one test apart. count still holds the
  // last number afterwards, for tests that look up the steps.
  const taskId = `task-${++count}`
  await runComputerUseTask(
    {
      ...{ taskId, workspaceId: DEFAULT_WS_ID, agentId: 'kaelo', goal: 'Add it', brief: 'Add it' },
      ...{ targetApp: APP, targetName: 'Stockroom', mode: 'auto', consent: 'explicit', effect: 'reversible' },
      ...{ computedGateDecision: 'would-start-ungated', actualGateApplied: 'started-ungated' },
      ...{ filesystemExpectation: null, expectationType: 'none', iterationCap: 50 },
      // Allows the application whenever it is asked. spec is spread after it and can replace this,
      // like every other value here.
      rights: () => ({ decision: 'auto', reason: '' }),
      ...{ window: MAIN.bounds, windowTitle: MAIN.title, otherWindows: [OTHER.title] },
      ...spec,
    },
    model,
  )
  // Checked after every run, however it ended: no task may stay active, since the next one
  // couldn't start, and Escape must be free for other applications again.
  expect(isTaskActive()).toBe(false)
  expect(globalShortcut.isRegistered('Escape')).toBe(false)
  return db.get('SELECT terminal_state AS state, iterations FROM computer_use_tasks WHERE id = ?', [taskId])
}

/**
 * The first entry belongs to the look before anything was done. What the model hears about its
 * first turn is therefore told()[1].
 */
const told = () => seen.map(({ feedback }) => feedback)
const click = (x: number, y: number, type = 'left_click'): CuAction => ({ type, x, y })
const type = (text: string): CuAction => ({ type: 'type', text })
const key = (name: string): CuAction => ({ type: 'key', key: name })

beforeEach(() => {
  setComputerUseEnabled(true)
  // Fills the same object again instead of making a new one, since the adapter and the mocks hold
  // on to it.
  Object.assign(desk, {
    app: APP,
    front: APP,
    windows: [MAIN],
    address: null,
    isScrolled: false,
    hasBanner: false,
    done: [],
    after: () => {},
  })
  seen = []
  asked.length = 0
  answer = () => 'approve'
})

test('no picture shows our own windows, and they can be seen again once the task waits or has ended', async () => {
  const windows = [new BrowserWindow({ show: false })]
  const areProtected = () => windows.map(window => window.isContentProtected())
  let during: boolean[] = []
  desk.after = () => {
    // A window that opens while the task is at work has to be hidden as well. So during covers one
    // window from before the task and one from the middle of it.
    windows.push(new BrowserWindow({ show: false }))
    during = areProtected()
  }
  await run(modelThat([click(200, 200)]))
  expect([during, areProtected()]).toEqual([
    [true, true],
    [false, false],
  ])
  for (const window of windows) window.destroy()
})

test('a turn is done in its order, and its end is the task’s', async () => {
  const turn = [click(200, 200), type('Arden S'), key('Tab'), type('68')]
  const element = { type: 'click_ref', ref: 0 }
  expect(await run(modelThat([{ type: 'wait', durationSec: 0.01 }, ...turn], [element]))).toEqual({
    state: 'DONE',
    iterations: 3,
  })
  expect(desk.done).toEqual(['click 200,200', 'Arden S', 'Tab', '68', 'press 0 Save'])
  // The wait is one of the five, though it leaves nothing in desk.done.
  expect(seen[1]?.executedCount).toBe(5)
})

// The window reaches from x 100 to 500, and the gate allows 8 points beside it: 508 is still
// clicked, 509 is refused. Of the two controls named Delete, neither can be taken by a number and
// that name, as the model can't have told them apart.
test.each<[what: string, app: string, action: CuAction, done: string[], feedback: RegExp]>([
  [
    'a click beside the window',
    APP,
    click(509, 200),
    [],
    /outside the target window. Aim within the 400×300/,
  ],
  ['a click on its frame', APP, click(508, 200), ['click 508,200'], /^$/],
  [
    'a drag that leaves it',
    APP,
    { ...click(200, 200, 'left_click_drag'), x2: 50, y2: 50 },
    [],
    /coordinate \(50,50\)/,
  ],
  ['a scroll to nowhere', APP, { type: 'scroll' }, [], /no coordinates for scroll/],
  ['an unknown action', APP, { type: 'format' }, [], /'format' is not one this system can perform/],
  ['a control with another name', APP, { type: 'click_ref', ref: 0, expect: 'Save' }, ['press 0 Save'], /^$/],
  ['a control that wasn’t listed', APP, { type: 'click_ref', ref: 7 }, [], /element 7 isn't listed/],
  [
    'a name as it was read',
    APP,
    { type: 'click_ref', ref: 3, expect: 'Nom :' },
    ['press 3 Nom\u00a0\u200e:'],
    /^$/,
  ],
  [
    'a name from a Mac',
    APP,
    { type: 'click_ref', ref: 4, expect: 'Übung.pdf' },
    ['press 4 U\u0308bung.pdf'],
    /^$/,
  ],
  [
    'one of two that look the same',
    APP,
    { type: 'click_ref', ref: 1, expect: 'Delete' },
    [],
    /isn't listed as "Delete"/,
  ],
  [
    'a command with another’s rights',
    'com.apple.Terminal',
    type('cd /; sudo ls\n'),
    [],
    /never execute privileged commands/,
  ],
])('%s', async (_what, app, action, done, feedback) => {
  // The application must be both listed and in front, since activateTarget would bring back the
  // default one.
  desk.app = desk.front = app
  await run(modelThat([action]), { targetApp: app })
  expect(desk.done).toEqual(done)
  // An action that went well leaves no feedback; undefined becomes an empty text here, which /^$/
  // accepts.
  expect(told()[1] ?? '').toMatch(feedback)
})

test('what goes beyond the declaration is asked about, and the user says what to do instead', async () => {
  answer = () => {
    // The instruction follows a little after the decline, when the task has begun to wait for the
    // reason.
    setTimeout(() => signalPausedTask({ type: 'steer', instruction: 'Only read it' }), 10)
    return 'decline'
  }
  const turn = [click(200, 200), type('x')]
  expect(await run(modelThat(turn), { effect: 'read-only' })).toMatchObject({ state: 'DONE' })
  // The declined click takes the rest of its turn with it: the text isn't typed either.
  expect(desk.done).toEqual([])
  expect(asked).toMatchObject([
    {
      actions: [{ ...click(200, 200), expect: 'Delete all' }],
      aim: { points: [{ x: 200, y: 200 }] },
      escalation: { header: 'ESCALATION — EXCEEDS READ-ONLY CLASS' },
    },
  ])
  expect(told()[1]).toContain('The user declined the escalated left_click and says: Only read it.')
})

// An address counts before the title: "banking" in a path does no harm even under the title "My
// bank", while a bank's host halts the task under a harmless one. If the browser tells no address,
// the user is asked, and a title that names a payment service halts the task although they
// approve.
test.each<[address: string | null, title: string, questions: number, state: string]>([
  ['https://shop.example/banking-news', 'My bank', 0, 'DONE'],
  ['https://my-bank.example/', 'Welcome', 0, 'HALTED'],
  ['', 'New tab', 0, 'DONE'],
  [null, 'Shop — Mozilla Firefox', 1, 'DONE'],
  [null, 'PayPal: Summary — Mozilla Firefox', 1, 'HALTED'],
])('a browser that shows %s as “%s” asks %i times, and ends %s', async (address, title, questions, state) => {
  const app = 'org.mozilla.firefox'
  Object.assign(desk, { app, front: app, address, windows: [{ ...MAIN, title }] })
  expect(await run(modelThat([type('a')], [type('b')]), { targetApp: app })).toMatchObject({ state })
  expect(asked).toHaveLength(questions)
  // A halt comes before the model's first look, so it gets no picture of such a page. Otherwise
  // the two turns and the closing one make three.
  expect(seen).toHaveLength(state === 'DONE' ? 3 : 0)
})

test('a question at the end is answered before the task goes on', async () => {
  // Repeats the answer, because the test doesn't know when the task begins to wait. A signal that
  // finds no waiting task has no effect.
  const answered = setInterval(() => signalPausedTask({ type: 'steer', instruction: '68' }), 10)
  const asks = { done: true, result: 'There are two prices. Which one?' } as const
  const end = await run(modelThat(asks, [type('68')]), { sessionId: 'a-talk' })
  clearInterval(answered)
  expect(end).toEqual({ state: 'DONE', iterations: 3 })
  expect(told()[1]).toBe('The user answers: 68')
})

// The model's own label counts before its words: "Is that all?" labelled as done ends the task as
// DONE. A question needs a conversation in which it can be answered, and halts the task without
// one.
test.each([
  ['question', 'a-talk', 'DONE', 2],
  ['question', undefined, 'HALTED', 1],
  ['not done', 'a-talk', 'HALTED', 1],
  ['done', 'a-talk', 'DONE', 1],
  [undefined, undefined, 'DONE', 1],
] as const)(
  'what the model calls “%s” in conversation %s ends %s',
  async (ending, sessionId, state, iterations) => {
    const answered = setInterval(() => signalPausedTask({ type: 'resume' }), 10)
    const result = ending === 'question' ? 'Let me know which one.' : 'Is that all?'
    const last = { done: true, result, ending } as const
    const end = await run(modelThat(last), sessionId && { sessionId })
    clearInterval(answered)
    expect(end).toEqual({ state, iterations })
  },
)

test('the report of a task doesn’t bring its conversation back', async () => {
  for (const id of ['deleted', 'kept']) insertChiefMessage(id, 'user', 'Add it')
  deleteChiefSession('deleted')
  for (const sessionId of ['deleted', 'kept']) {
    await run(modelThat({ done: true, result: 'Done.' }), { sessionId })
  }
  // The kept conversation holds the user's message and the report; the deleted one stays empty.
  expect(['deleted', 'kept'].map(id => listChiefMessages(id).length)).toEqual([0, 2])
})

test('the report of a task is as private as the proposal that it comes from', async () => {
  const proposal = { id: 'p', goal: 'Add it', targetApp: 'Notes' } as CuTaskProposal
  const told = eventMessage({ type: 'task', goal: 'Add it', proposal })
  insertChiefMessage('private', 'assistant', told.content, { event: told.event, workOf: 'mira' })
  await run(modelThat({ done: true, result: 'Done.' }), { sessionId: 'private' })
  // The run itself works for 'kaelo', so 'mira' can only come from the message with the proposal.
  expect(listChiefMessages('private')).toMatchObject([{}, { event: { type: 'taskEnded' }, workOf: 'mira' }])
})

test.each([
  ['approve', ['a'], /batched type was NOT executed: 'type' is not in the read-only allowlist/],
  ['approve-all', ['a', 'b'], /^$/],
] as const)(
  'after “%s”, what was allowed counts for the rest of the turn',
  async (decision, done, feedback) => {
    answer = () => {
      // Runs while the question is open, and shows that the task tells others that it is asking.
      expect(getActiveTaskInfo()).toMatchObject({ isAsking: true })
      return decision
    }
    await run(modelThat([type('a'), type('b')]), { effect: 'read-only' })
    // In both cases, one question shows the whole turn. A single approval covers only 'a', and 'b'
    // is then refused as beyond read-only; approve-all widens the task by the class 'type', so 'b'
    // passes as well.
    expect(asked).toMatchObject([{ actions: [type('a'), type('b')] }])
    expect(desk.done).toEqual(done)
    expect(told()[1] ?? '').toMatch(feedback)
  },
)

test('in a terminal, each command is asked about, and none can be allowed with it', async () => {
  const app = 'com.apple.Terminal'
  Object.assign(desk, { app, front: app })
  await run(modelThat([type('ls')], [type(' -l')]), { targetApp: app, effect: 'read-only' })
  // The second text only carries on the first command, and yet it is asked about by itself.
  // Neither question offers a button to allow the class.
  expect(asked.map(({ escalation }) => escalation?.allLabel)).toEqual([undefined, undefined])
  expect(asked[0]?.rationale).not.toContain('always allow')
})

test('what is always allowed asks neither again nor in the next task; one window of others asks for itself', async () => {
  answer = () => 'approve-all'
  // Three clicks in two tasks lead to one question: the second click finds its class in the task,
  // the third finds the grant in the database.
  await run(modelThat([click(200, 200)], [click(210, 200)]), { effect: 'read-only' })
  await run(modelThat([click(220, 200)]), { effect: 'read-only' })
  expect(asked).toHaveLength(1)
  // Clicks are allowed by now, so what is asked about next is the other window alone.
  desk.windows = [OTHER]
  await run(modelThat([click(230, 200)]), { effect: 'read-only' })
  expect(asked[1]?.rationale).toContain(
    'began in window "Articles" but this action targets window "Invoices"',
  )
  // seen has gone on through all three runs, so the last entry belongs to the third.
  expect(told().at(-1)).toContain("'window:Invoices' was approved for this task only")
  expect(desk.done).toHaveLength(4)
})

test.each([
  ['supervised', 3],
  ['semi-auto', 1],
  ['auto', 0],
])('in mode %s, %i turns are asked about, each as a whole', async (mode, questions) => {
  // Only BackSpace is flagged, but semi-auto mode asks before 'x' is typed, since the question
  // covers the turn as a whole. The other two turns pass there without one.
  const last = [type('x'), key('BackSpace')]
  await run(modelThat([click(200, 200)], [key('a')], last), { mode })
  expect(asked).toHaveLength(questions)
  if (questions > 0) expect(asked.at(-1)).toMatchObject({ actions: last, flags: ['delete-key'] })
})

test.each([
  ['while the model thinks', 'auto', []],
  ['during a question', 'supervised', []],
  ['amid a turn', 'auto', ['a', 'b']],
])('a stop %s ends all at once', async (when, mode, done) => {
  // Eight letters are as many as MAX_BATCH_ACTIONS allows, so the turn ends after 'b' because of
  // the stop and not because of its length.
  const letters = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'].map(type)
  // The promise never settles. The task has to end by the stop itself, without any answer from the
  // model or the user.
  const thinking = () => new Promise<never>(() => setTimeout(stopActiveTask, 10))
  answer = thinking
  desk.after = what => what === 'b' && stopActiveTask()
  const model = modelThat(when === 'while the model thinks' ? thinking : letters)
  expect(await run(model, { mode })).toMatchObject({ state: 'STOPPED' })
  // Gives anything that is still under way the time to show up in desk.done.
  await sleep(150)
  expect(desk.done).toEqual(done)
})

// The change comes right after 'b', in the middle of a turn. With the right taken back, 'c' is no
// longer typed; with a right to read only, the task goes on, but the user is asked a second time
// in spite of their approve-all.
test.each([
  ['taken back', [], 'HALTED', ['a', 'b'], 1],
  ['limited', [{ accessLevel: 'read' }], 'DONE', ['a', 'b', 'c', 'd'], 2],
] as const)('a right to the application that is %s counts while a task works', async (...row) => {
  const [, later, state, done, questions] = row
  const app = { appId: APP, bundleId: APP, appName: '', appCategory: '', allowedActions: [] }
  const permit = (rights: readonly Partial<AppPermission>[]) => ({
    appPermissions: rights.map(each => ({
      ...app,
      accessLevel: 'full' as const,
      requiresApproval: false,
      ...each,
    })),
  })
  const learner = { workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '', color: '', ...permit([{}]) }
  const { id } = createAgent(learner)
  answer = () => 'approve-all'
  desk.after = what => what === 'b' && updateAgent(id, permit(later))
  // Looks the rights up again on every call. A result kept from the start would hide the change
  // that the hook makes.
  const rights = () => checkComputerUseDispatch(DEFAULT_WS_ID, id, APP)
  const model = modelThat([type('a')], [type('b'), type('c')], [type('d')])
  expect(await run(model, { mode: 'supervised', rights })).toMatchObject({ state })
  expect([desk.done, asked.length]).toEqual([done, questions])
})

test('computer use switched off ends it at once, and the next task can start', async () => {
  // Both letters belong to one turn, so the switch has to be noticed between two actions and not
  // only before the next look.
  desk.after = what => what === 'a' && setComputerUseEnabled(false)
  expect(await run(modelThat([type('a'), type('b')]))).toMatchObject({ state: 'HALTED' })
  expect(desk.done).toEqual(['a'])
  // The second task starts within the same test, before beforeEach could switch computer use on
  // again.
  setComputerUseEnabled(true)
  desk.after = () => {}
  expect(await run(modelThat([type('c')]))).toMatchObject({ state: 'DONE' })
})

test('a vendor that refuses ends it in a sentence, and the next task can start', async () => {
  const refuse = async () => {
    throw new ExplainedError('The key was refused. Enter it again.')
  }
  expect(await run(modelThat(refuse))).toMatchObject({ state: 'HALTED' })
  expect(await run(modelThat([type('a')]))).toMatchObject({ state: 'DONE' })
})

test('a display that comes or goes has the user say when all is settled', async () => {
  initTopologyGuard()
  desk.after = () => {
    // A change of the work area alone comes after every act and pauses nothing. Only the display
    // removed after the second act does, as the recorded steps show.
    screen.emit('display-metrics-changed', {}, {}, ['workArea'])
    if (desk.done.length === 2) screen.emit('display-removed')
  }
  const settled = vi.fn(() => signalPausedTask({ type: 'steer', instruction: 'No, wait' }))
  const resume = setInterval(settled, 20)
  expect(await run(modelThat([type('a')], [type('b')], [type('c')]))).toMatchObject({ state: 'DONE' })
  clearInterval(resume)
  // Of all the repeated signals, one alone found the task waiting: a single pause was answered,
  // and a single time.
  expect(settled.mock.results.filter(({ value }) => value)).toHaveLength(1)
  expect(told()[2]).toMatch(/Has all settled.* They answer: No, wait$/)
  const steps = db.all('SELECT action_type AS step FROM computer_use_iterations WHERE task_id = ?', [
    `task-${count}`,
  ])
  // The pause and its end are steps of their own in the record. The null at the end is the closing
  // turn, which has no action.
  expect(steps.map(row => (row as { step: string }).step)).toEqual([
    ...['type', 'type', 'topology-pause', 'topology-resolved', 'type', null],
  ])
})

test('what was typed stays nowhere in the record of a task', async () => {
  // The rationale repeats the text, so it must be kept out of the record in both places.
  const typing = { actions: [click(350, 200), type('hunter2')], rationale: 'I enter hunter2' }
  await run(modelThat(typing, [type('hunter2')]))
  // Makes sure that the text was really typed twice; otherwise its absence from the record would
  // prove nothing.
  expect(desk.done.filter(what => what === 'hunter2')).toHaveLength(2)
  expect(JSON.stringify(db.all('SELECT * FROM computer_use_iterations'))).not.toContain('hunter2')
})

test('nothing lands in what has taken the window’s place', async () => {
  // The window moves from x 100 to x 300. The point at 350 lies within both places, so the bounds
  // alone give no reason to refuse the click; the move itself has to be noticed.
  const elsewhere = { ...MAIN, bounds: { ...MAIN.bounds, x: 300 } }
  const model = modelThat([click(350, 200)], [click(350, 200)], [type('a'), type('b')])
  // nextAction doesn't use this, so it can be taken off the model and called from the function
  // that replaces it.
  const { nextAction } = model
  model.nextAction = observation => {
    // While the model thinks, the user first moves the window, then goes to another application.
    if (seen.length === 0) desk.windows = [elsewhere]
    // This doesn't cost the turn: the application is brought back to the front, and the click
    // lands.
    if (seen.length === 1) desk.front = 'com.mail'
    return nextAction(observation)
  }
  desk.after = what => {
    // Within a turn it is different: once the front is lost after 'a', 'b' is dropped and the
    // model is told.
    if (what === 'a') desk.front = 'com.mail'
  }
  expect(await run(model)).toMatchObject({ state: 'DONE' })
  expect(desk.done).toEqual(['click 350,200', 'a'])
  expect(told()[1]).toContain('The window was moved or changed')
  expect(told()[3]).toContain('the rest of your batch was NOT executed')
})

test.each([
  ['the question waits', 'supervised', click(200, 200), 'click 200,200'],
  ['the question waits', 'supervised', type('See you'), 'See you'],
  ['the question waits', 'supervised', key('Return'), 'Return'],
  ['the question waits', 'supervised', { type: 'click_ref', ref: 0 }, 'press 0 Save'],
  ['the model thinks', 'auto', click(200, 200), 'click 200,200'],
])(
  'if something else has come up while %s, nothing is done there: %s, %j',
  async (_when, mode, act, done) => {
    const model = modelThat([act], [act])
    const { nextAction } = model
    model.nextAction = observation => {
      // In auto mode the place changes during the first look only. The second try finds it at
      // rest, so the act is done exactly once.
      desk.isScrolled = mode === 'auto' && seen.length === 0
      return nextAction(observation)
    }
    answer = () => {
      // The first question is already in asked when this runs, so the change falls into that one
      // and is gone again by the second.
      desk.isScrolled = asked.length === 1
      return 'approve'
    }
    expect(await run(model, { mode })).toMatchObject({ state: 'DONE' })
    expect(desk.done).toEqual([done])
    expect(told()[1]).toContain('Something else has come to this place')
  },
)

const OTHER_PLACE = 'Something else has come to this place'
test.each([
  ['covers the place of a click', [click(200, 200)], [], OTHER_PLACE],
  [
    'covers the end of a drag',
    [{ ...click(450, 150, 'left_click_drag'), x2: 200, y2: 200 }],
    [],
    OTHER_PLACE,
  ],
  ['has the keys', [type('a')], [], OTHER_PLACE],
  ['covers what comes later', [type('a'), click(200, 200)], ['a'], 'your batch was NOT executed'],
  ['covers another place', [click(450, 150)], ['click 450,150'], undefined],
])('an agent’s question that %s is answered or put aside first', async (what, turn, done, feedback) => {
  // Only a window that can take the focus gets in the way of typing. The others matter by the
  // place they cover.
  const focusable = what === 'has the keys'
  // Covers x 150 to 250 and y 160 to 260: the point (200,200) lies beneath it, (450,150) doesn't.
  question = new BrowserWindow({ x: 150, y: 160, width: 100, height: 100, focusable })
  const ended = run(modelThat(turn))
  // By then, an act that the question hinders is waiting and one that it doesn't is done. The page
  // changes before the question goes, so a waiting act has to compare again and is refused.
  await sleep(200)
  desk.isScrolled = true
  // A question that is moved away frees the place just as one that is answered.
  if (what.includes('drag')) question.setBounds({ x: 600 })
  else question = null
  expect(await ended).toMatchObject({ state: 'DONE' })
  expect([desk.done, told()[1]]).toEqual([done, feedback && expect.stringContaining(feedback)])
  question = null
})

test('agents’ questions that come up just before a click end no task', async () => {
  const box = new BrowserWindow({ x: 150, y: 160, width: 100, height: 100, focusable: false })
  let tries = 0
  const pressed = vi.spyOn(adapter, 'dispatchClick').mockImplementation(async (x, y) => {
    // Every odd try fails as if a question had come up at the last moment, and every even one
    // lands. So the four turns give two clicks, and the failures between them don't halt the task.
    if (++tries % 2 === 0) return lands('click', x, y)
    question = box
    setTimeout(() => {
      question = null
    }, 50)
    throw new ExplainedError('A window of DuvevOV lies at this point.')
  })
  const turn = [click(200, 200)]
  expect(await run(modelThat(turn, turn, turn, turn))).toMatchObject({ state: 'DONE' })
  expect(desk.done).toHaveLength(2)
  // The adapter is shared by all tests, so its own dispatchClick has to come back.
  pressed.mockRestore()
})

test.each([
  ['supervised', type('lamps'), 'lamps'],
  ['auto', click(200, 200), 'click 200,200'],
])('what never rests doesn’t keep a task from going on: %s, %j', async (mode, act, done) => {
  // Stays true throughout, so every comparison fails. The first two tries are refused, and the
  // third is carried out all the same.
  desk.isScrolled = true
  await run(modelThat([act], [act], [act]), { mode })
  expect(desk.done).toEqual([done])
})

test('what never rests doesn’t keep a text from being typed, though the model clicks into the field each time', async () => {
  // Only the comparison of the whole window fails: each click finds its spot unchanged and lands,
  // while the text is held back.
  desk.hasBanner = true
  const field = [click(200, 200), { type: 'wait', durationSec: 0.01 }]
  // Makes six turns, a click into the field before each text. These clicks must not start the
  // count of refused texts anew, or the third text would be refused too.
  const tries = [1, 2, 3].flatMap(() => [field, [type('lamps')]])
  expect(await run(modelThat(...tries), { mode: 'supervised' })).toMatchObject({ state: 'DONE' })
  expect(desk.done).toEqual(['click 200,200', 'click 200,200', 'click 200,200', 'lamps'])
})

const CHAT = click(310, 300)
// In every row two tries are refused, then an act makes a new start, and the last try is refused
// again. If the count went on, that try would be let through and one more act would be done. In
// the second row, 24 points further down is already another chat; in the third, the repeated click
// wouldn't be enough, but the one on the chat is.
test.each([
  ['another chat is opened', 'supervised', [[type('a')], [type('a')], [CHAT], [type('b')]], 1],
  [
    'the next chat in the list is opened',
    'supervised',
    [[CHAT], [type('a')], [type('a')], [click(310, 324)], [type('b')]],
    2,
  ],
  [
    'another chat is opened right after a click into the same field',
    'supervised',
    [[click(300, 120)], [type('a')], [type('a')], [click(300, 120), CHAT], [type('b')]],
    3,
  ],
  ['a text is typed', 'auto', [[click(200, 200)], [click(200, 200)], [type('a')], [click(200, 200)]], 1],
])('after two refusals, all counts again once %s', async (_what, mode, turns, done) => {
  const model = modelThat(...turns)
  const { nextAction } = model
  // What is refused is of the same kind as the last action.
  const isRefused = ({ type }: CuAction) => type === turns.at(-1)?.[0]?.type
  model.nextAction = observation => {
    // The page counts as changed only for turns with an action of the refused kind, so that the
    // acts between them go through.
    desk.isScrolled = mode === 'auto' && (turns[seen.length] ?? []).some(isRefused)
    return nextAction(observation)
  }
  answer = question => {
    desk.isScrolled = question.actions.some(isRefused)
    return 'approve'
  }
  await run(model, { mode })
  expect(desk.done).toHaveLength(done)
})

test('what is to be typed never goes into another field, however often the user changes it', async () => {
  // Hides the counter of the runs within this test. Every read of the field gives another value,
  // 'Dear 0', then 'Dear 1', so no two looks agree.
  let count = 0
  const focused = vi
    .spyOn(adapter as Partial<PlatformAdapter> as PlatformAdapter, 'getFocusedElement')
    .mockImplementation(
      async () => ({ supported: true, role: 'AXTextField', value: `Dear ${count++}` }) as never,
    )
  // Four tries, one more than a picture that never rests would need. A changed field holds the
  // text back without such a limit.
  await run(modelThat([type('a')], [type('a')], [type('a')], [type('a')]), { mode: 'auto' })
  focused.mockRestore()
  expect(desk.done).toEqual([])
})

test('the model hears that a wait was shorter than it wanted', async () => {
  await run(modelThat([{ type: 'wait', durationSec: 60 }]))
  // waitAsAsked takes the smaller of 60 and LONGEST_WAIT, which is 5.
  expect(told()[1]).toContain('ended after 5 seconds')
})

test('a cap asks whether to go on, and a missing file is told once', async () => {
  const waits: unknown[] = []
  const goOn = setInterval(() => {
    const { isWaiting, isAtCheckpoint } = getActiveTaskInfo() ?? {}
    // Looks at the state before the signal ends it. The single true in waits shows below that the
    // task waited once, and at the checkpoint.
    if (isWaiting) waits.push(isAtCheckpoint)
    signalPausedTask({ type: 'resume' })
  }, 10)
  const path = '/nowhere/offer.pdf'
  const end = await run(modelThat([type('a')]), {
    iterationCap: 1,
    filesystemExpectation: path,
    expectationType: 'exists',
  })
  clearInterval(goOn)
  // The first iteration types and reaches the cap of 1, and resuming grants more. The second says
  // that it is done and hears that the file is missing; the third says so again, and now the task
  // fails.
  expect(end).toEqual({ state: 'FAILED-EXPECTATION', iterations: 3 })
  expect(waits).toEqual([true])
  expect(told()[2]).toContain(`Expected path '${path}' does not exist yet`)
})
