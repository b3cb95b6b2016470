/*
 * Runs the adapter through whole turns against a test vendor and checks both what it decides and
 * what it sends. A test queues replies with nextOnScreen, calls nextAction with an observation,
 * and then reads the decision or the requests recorded in anthropic.asked. The vendor, its queue,
 * its limit and that record are shared by the whole file, so tests look at the newest entries or
 * at differences in length, and one that changes the limit or the clock puts it back. The adapter
 * holds the conversation, so several calls on one adapter form one task and their order matters.
 */
import { vendors } from '../../../../../test/outside.ts'
import '../../../frame/storage/testing.ts'

import { afterAll, expect, test, vi } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { computer, observed } from '../../../../../test/vendors/computerUse.ts'
import type { Reply } from '../../../../../test/vendors/index.ts'
import { PNG } from '../../../../../test/vendors/media.ts'
import { registerProviderHandlers } from '../../../models/asking/index.ts'
import { addProviders, setProviders } from '../../../models/asking/testing.ts'
import { listProviders } from '../../../models/providers/index.ts'
import type { CuObservation } from '../types.ts'
import { AnthropicCUAdapter } from './adapter.ts'

afterAll(vendors.stop)
// The last test removes a provider through a request, which needs these handlers.
registerProviderHandlers()

const { anthropic } = vendors
/**
 * Leaves out focusedValue, so that a test can put in its own next to the same remaining state.
 */
const AX = { frontmost: 'stockroom', keyWindowTitle: 'Articles', modalPresent: false, focusedRole: null }
const SEEN: CuObservation = {
  screenshotB64: PNG.toString('base64'),
  modelSpaceDims: { width: 1280, height: 800 },
  ax: { ...AX, focusedValue: null },
}
const press = (text: string) => computer('key', { text })
const click = computer('left_click', { coordinate: [640, 400] })

function start(modelId = 'claude-sonnet-5') {
  // Each task has a provider of its own. After a refusal, later tasks of the same one would have to wait.
  setProviders({ vendor: 'anthropic' })
  // The constructor chooses a provider at once, so the providers have to be set before it runs.
  const adapter = new AnthropicCUAdapter(modelId, null)
  // This only stores the text. The first nextAction sends it along with the observation and then
  // forgets it, so later turns don't repeat the task.
  adapter.startTask('Add the lamp', 'Target application: stockroom.')
  return adapter
}
/**
 * Gives the first line of each tool result in the last message of the newest request, in the order
 * of the calls that they answer.
 */
const results = () =>
  anthropic.asked
    .at(-1)
    ?.body.messages.at(-1)
    .content.map(({ content }: { content: { text: string }[] }) => content[0]?.text.split('\n')[0])

test('a turn holds what needs no new look, and each of its calls is answered', async () => {
  const adapter = start()
  anthropic.nextOnScreen({
    thinking: 'The field comes first.',
    text: 'I fill it in.',
    acts: [click, ...'abcdefghi'.split('').map(press)],
    usage: { input: 900, output: 40 },
  })
  const elements = [{ ref: 3, role: 'button', name: 'Save', enabled: false }]
  // Ten calls come in, and the batch ends at its limit of eight: the click and the keys a to g.
  // The calls for h and i are not carried out, but still need an answer in the next request.
  const turn = await adapter.nextAction({ ...SEEN, elements })
  expect(turn).toMatchObject({ rationale: 'I fill it in.' })
  // A click has no key, so its x of 640 stands for it in the list.
  expect('actions' in turn && turn.actions.map(({ key, x }) => key ?? x)).toEqual([640, ...'abcdefg'])
  const [asked] = anthropic.asked.slice(-1)
  expect(asked && observed(asked).text).toMatch(/^Task: Add the lamp[\s\S]*\[3\] button "Save" \(disabled\)/)

  anthropic.nextOnScreen({ acts: [click, click, computer('cursor_position')] })
  // Of the ten calls, three were dispatched. The first two count as executed, the third gets the
  // feedback, since the batch stopped there, and the other seven are told that they were not
  // executed: 2 + 1 + 7 = 10.
  await adapter.nextAction({ ...SEEN, executedCount: 3, feedback: 'The screen changed.' })
  expect(results()).toEqual([
    ...Array(2).fill(expect.stringMatching(/^Executed/)),
    'The screen changed.',
    ...Array(7).fill(expect.stringMatching(/^Not executed — the batch stopped/)),
  ])

  anthropic.nextOnScreen('The lamp is added.')
  expect(await adapter.nextAction(SEEN)).toEqual({ done: true, result: 'The lamp is added.' })
  expect(results()?.at(-1)).toMatch(/^Not executed: The action cursor_position/)
  // Usage is summed over all requests of the adapter, so replies without a usage of their own must
  // leave the first one's numbers as they are.
  expect(adapter.usage()).toMatchObject({ tokensIn: 900, tokensOut: 40 })
})

// An object is the action that must come out, and a pattern is the reason for which the call is
// turned down. Some rows show what fills a gap: a wait without a duration takes 1 second, and a
// scroll without a direction goes down by 3.
test.each([
  [press('Delete'), { type: 'key', key: 'del' }],
  [press('super+Page_Up'), { type: 'key', key: 'cmd+Page_Up' }],
  [press('ctrl+minus'), { type: 'key', key: 'ctrl+-' }],
  [computer('wait'), { type: 'wait', durationSec: 1 }],
  [
    computer('scroll', { coordinate: [1, 2] }),
    { type: 'scroll', x: 1, y: 2, scrollDirection: 'down', scrollAmount: 3 },
  ],
  [
    computer('left_click_drag', { start_coordinate: [1, 2], coordinate: [3, 4] }),
    { x: 1, y: 2, x2: 3, y2: 4 },
  ],
  [
    { name: 'element', input: { action: 'type', ref: 2, expect: '', text: 'Ada' } },
    { type: 'type_ref', ref: 2, expect: '', text: 'Ada' },
  ],
  [computer('left_click', { coordinate: [1, 2], text: 'shift' }), /No keys can be held/],
  [computer('scroll', {}), /needs a coordinate/],
  [computer('left_click_drag', { coordinate: [3, 4] }), /needs both/],
  [computer('zoom', { region: [0, 0, 9, 9] }), /action zoom can't be done/],
  [computer('hold_key', { text: 'a', duration: 2 }), /action hold_key can't be done/],
  [{ name: 'element', input: { action: 'click', ref: 1.5 } }, /number of a listed element/],
  [{ name: 'browser', input: {} }, /no tool browser/],
])('%j is done as the model means it, or not at all', async (call, wanted) => {
  const adapter = start()
  anthropic.nextOnScreen({ acts: [call] })
  const turn = await adapter.nextAction(SEEN)
  // Only the fields named in the row are compared, which is why the drag can leave out its type.
  if (!(wanted instanceof RegExp)) return expect(turn).toMatchObject({ actions: [wanted] })
  expect(turn).toMatchObject({ truncated: true, feedback: expect.stringMatching(wanted) })
  anthropic.nextOnScreen('Done.')
  expect(await adapter.nextAction(SEEN)).toMatchObject({ done: true })
})

const half = computer('type', { text: 'The first half of a let' })

// Each row has the replies in the order in which they are sent, then either the decision or a
// pattern for the sentence of the error. A row with two replies also shows that the adapter asks
// again within the same turn.
test.each<[string, readonly Reply[], unknown]>([
  ['half a text is not typed', [{ acts: [half], cutOff: true }], { truncated: true }],
  [
    'what came before it is done',
    [{ acts: [click, half], cutOff: true }],
    { actions: [{ type: 'left_click' }] },
  ],
  ['thinking alone is not an answer', [{ thinking: 'Hm.', cutOff: true }], { truncated: true }],
  ['an empty answer is asked for again', [{}, { acts: [click] }], { actions: [{ type: 'left_click' }] }],
  ['a second one ends the task', [{}, { thinking: 'Hm.' }], /gave no answer, twice/],
  ['a refusal is not the end of the work', [{ cutOff: 'refused' }], /Claude Sonnet 5 declined to go on/],
  ['nor is a full context', [{ text: 'I was', cutOff: 'full' }], /has grown too long/],
  ['a busy vendor is asked again', [{ status: 529 }, { acts: [click] }], { actions: [{}] }],
  ['a refused key is not', [{ status: 401, text: 'invalid x-api-key' }], /refused the key/],
])('%s', async (_name, replies, wanted) => {
  const adapter = start()
  anthropic.nextOnScreen(...replies)
  const turn = adapter.nextAction(SEEN)
  if (wanted instanceof RegExp) {
    // The sentence is what the user gets to read, so it is checked instead of the message. These
    // failures end the turn, and no further one follows.
    return expect(turn).rejects.toMatchObject({ sentence: expect.stringMatching(wanted) })
  }
  expect(await turn).toMatchObject(wanted as object)
  // The conversation is still one that the vendor accepts.
  anthropic.nextOnScreen('Done.')
  expect(await adapter.nextAction(SEEN)).toMatchObject({ done: true })
})

// The second reply counts only if it acts or names an ending. Otherwise the first text stays the
// result, as it does when the ending word comes alone: “DONE:” leaves an empty report, so the
// ending is taken from the second reply and the text from the first.
test.each([
  ['then takes the action', { acts: [click] }, { actions: [{ type: 'left_click' }] }],
  ['then says how it ends', 'NOT DONE: It is gone.', { ending: 'not done', result: 'It is gone.' }],
  ['then says only the word', 'DONE:', { ending: 'done', result: 'I open the mail now.' }],
  ['says no more', 'All is well.', { done: true, result: 'I open the mail now.' }],
  ['then declines', { cutOff: 'refused' }, { done: true, result: 'I open the mail now.' }],
] as const)(
  'a model that only announces a step is asked once more, and %s',
  async (_what, second, wanted) => {
    const adapter = start()
    anthropic.nextOnScreen('I open the mail now.', second)
    // The record holds requests of earlier tests too, so only the difference tells how many this
    // turn took.
    const before = anthropic.asked.length
    expect(await adapter.nextAction(SEEN)).toMatchObject(wanted)
    expect(anthropic.asked.length - before).toBe(2)
  },
)

test('a model that only asks something isn’t told to go on, since the user has to answer', async () => {
  const adapter = start()
  const result = 'There are two. Which one shall I delete?'
  anthropic.nextOnScreen(result)
  const before = anthropic.asked.length
  expect(await adapter.nextAction(SEEN)).toEqual({ done: true, result })
  expect(anthropic.asked.length - before).toBe(1)
})

test('the end of a long text is never half a sign', async () => {
  const adapter = start()
  anthropic.nextOnScreen({ acts: [click] })
  // The opening quote from JSON and 198 letters fill 199 places. Each sign takes two, so the first
  // one covers places 200 and 201, and a plain cut at 200 would split it.
  const focusedValue = `${'x'.repeat(198)}${'🙂'.repeat(9)}`
  expect(await adapter.nextAction({ ...SEEN, ax: { ...AX, focusedValue } })).toMatchObject({ actions: [{}] })
})

// The ending word counts only at the start of a line, with or without marks such as asterisks
// around it. It is taken out of the report, and a blank line joins what stood before and after it.
// In the last row it stands within a sentence, so the text stays whole and has no ending.
test.each([
  ['DONE: The lamp is added.', 'done', 'The lamp is added.'],
  [
    'I have looked everywhere.\nNOT DONE: There is none.',
    'not done',
    'I have looked everywhere.\n\nThere is none.',
  ],
  [
    'I looked at both.\n\n**QUESTION:** Which one? Let me know.',
    'question',
    'I looked at both.\n\nWhich one? Let me know.',
  ],
  ['NOT DONE: The price is missing.', 'not done', 'The price is missing.'],
  ['The list says DONE: 3 lamps.', undefined, 'The list says DONE: 3 lamps.'],
])('“%s” ends as %s', async (text, ending, result) => {
  anthropic.nextOnScreen(text)
  expect(await start().nextAction(SEEN)).toEqual({ done: true, result, ending })
})

test('a vendor that takes no more is waited for as long as it wants, unless that is longer than a turn', async () => {
  const adapter = start()
  const told: (string | null)[] = []
  // The adapter passes a reason when it starts to wait and null once the wait is over, so the list
  // ends with null.
  const next = () => adapter.nextAction(SEEN, why => told.push(why))
  anthropic.allow(1, 3000)
  anthropic.nextOnScreen({ acts: [click] }, { acts: [click] })
  const began = performance.now()
  await next()
  await next()
  expect(performance.now() - began).toBeGreaterThan(2500)
  expect(told.filter(why => why !== null)).toEqual([
    'Anthropic (Claude Sonnet 5) takes no more requests for now',
  ])
  expect(told.at(-1)).toBeNull()

  // The pause is now longer than a turn may wait, so the turn fails at once with a time instead of
  // waiting.
  anthropic.allow(0.1)
  const refusal = await next().catch(String)
  expect(refusal).toMatch(/takes no more requests for now\. Start the task again at .*\d\d:\d\d\.$/)
  // Only the date is moved, so real timers go on running. Five minutes later the same time must be
  // told, which means that it is not counted anew from each attempt. The last six characters are
  // the time and the full stop.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5 * 60_000 })
  // The time may have today's date in front of it, or none, depending on when midnight comes.
  expect(String(await next().catch(String)).slice(-6)).toBe(String(refusal).slice(-6))
  vi.useRealTimers()
  anthropic.allow(Infinity)
})

test('a model that has ended passes its task to the next one, and the user hears of it', async () => {
  const adapter = start('claude-sonnet-4-5')
  anthropic.nextOnScreen({ text: 'I click.', acts: [click] })
  expect(await adapter.nextAction(SEEN)).toMatchObject({
    rationale: 'Claude Sonnet 4.5 is not available, so Claude Haiku 4.5 does this task. I click.',
  })
  // The change lasts: the adapter keeps the new model for the turns that follow.
  expect(adapter.capabilities()).toMatchObject({ modelLabel: 'Claude Haiku 4.5' })
})

// Pictures are limited in two ways, by number and by size. Twelve pictures of 3,000,000 added
// bytes come to about 48 million characters in base64, although twelve alone would be few enough.
test.each([
  ['many small', 60, 0],
  ['a few large', 12, 3_000_000],
])('a long task stays within what the vendor takes: %s pictures', async (_name, turns, bytes) => {
  const adapter = start()
  const screenshotB64 = Buffer.concat([PNG, Buffer.alloc(bytes)]).toString('base64')
  const elements = [{ ref: 0, role: 'link', name: 'Invoices' }]
  for (let turn = 0; turn < turns; turn++) {
    anthropic.nextOnScreen({ thinking: 'Next.', acts: [click, press('a')] })
    expect(await adapter.nextAction({ ...SEEN, elements, screenshotB64 })).toMatchObject({
      actions: [{}, {}],
    })
  }
  // The closing quote in the pattern keeps media types such as image/png from being counted as
  // pictures.
  const pictures = JSON.stringify(anthropic.asked.at(-1)?.body.messages).match(/"image"/g) ?? []
  expect(pictures.length).toBeGreaterThanOrEqual(3)
  expect(pictures.length).toBeLessThanOrEqual(28)
})

test('whoever stops the task ends its request', async () => {
  const adapter = start()
  const stop = new AbortController()
  // The signal is read when a request is made, so it has to be set before the turn begins.
  adapter.setAbort(stop.signal)
  anthropic.nextOnScreen({ ending: 'silence' })
  const turn = adapter.nextAction(SEEN)
  setTimeout(() => stop.abort(new Error('STOP')), 100)
  // The reason given to abort must come through, not the error of the broken request.
  await expect(turn).rejects.toThrow('STOP')
  // The vendor notices the closed connection a little later, hence the polling.
  await expect.poll(() => anthropic.asked.at(-1)?.leftAt).toBeDefined()
})

test('a task goes on with the next provider once the one for which it waits is removed', async () => {
  const adapter = start()
  // Read before the second provider is added, so this is surely the one that the adapter has
  // chosen.
  const [busy] = listProviders()
  addProviders({ vendor: 'anthropic', key: 'another key' })
  anthropic.nextOnScreen({ status: 429 }, { acts: [click] })
  const waits = Promise.withResolvers<string>()
  const turn = adapter.nextAction(SEEN, why => why && waits.resolve(why))
  expect(await waits.promise).toMatch(/takes no more requests/)
  // Removed only once the adapter reports that it waits. The removal ends that wait, and the same
  // turn sends its request again with the key of the other provider.
  await request('provider:remove', busy?.id ?? '')
  expect(await turn).toMatchObject({ actions: [{ type: 'left_click' }] })
  expect(anthropic.asked.slice(-2).map(({ headers }) => headers['x-api-key'])).toEqual(['key', 'another key'])
})
