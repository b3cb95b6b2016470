import { expect, test } from 'vitest'
import { findAction } from './action.ts'
import { falselyDeniesCapability } from './denials.ts'
import { sanitizeForDisplay } from './display.ts'
import { scrubFabricatedBlocks } from './fabricated.ts'
import { promisesActionWithoutBlock } from './promises.ts'

const block = (json: string) => `Sure. <capability_action>${json}</capability_action> Done!`

test.each([
  ['Just text.', null],
  ['<capability_action kind="x">{"id":"x"}</capability_action>', null],
  [block('{"id":"x"}') + block('{"id":"y"}'), { id: 'x', params: {}, textBefore: 'Sure.' }],
  [block('\n{"id":"x","params":{"a":1}}\n'), { id: 'x', params: { a: 1 }, textBefore: 'Sure.' }],
  [block('{"params":{}}'), { error: 'capability_action block has no "id"' }],
  [block('{id:1}'), { error: expect.stringMatching(/^capability_action block is not valid JSON: ./) }],
  [block('null'), { error: expect.stringContaining('not valid JSON') }],
  ['<capability_action>{"id":"x', { error: expect.stringContaining('cut off') }],
])('the action of %j', (reply, action) => expect(findAction(reply)).toEqual(action))

test.each([
  ['<tool_call>{"a":1}</tool_call>', ['tool_call'], /^\[removed: I emitted a 'tool_call' block, [^\]]+\]$/],
  ['<Invoke name="x">y</INVOKE>', ['Invoke'], /^\[removed: I emitted a 'Invoke' block/],
  ['<plan> [1, 2] </plan>', ['plan'], /^\[removed: unrecognized 'plan' block — nothing was executed\]$/],
  ['So </invoke> it is', ['invoke'], /^So {2}it is$/],
  [block('{"id":"x"}'), [], /^Sure\. <capability_action>/],
  ['<b>x</b>', [], /^<b>x<\/b>$/],
])('invented calls are taken out of %j', (reply, stripped, text) => {
  const screened = scrubFabricatedBlocks(reply)
  expect(screened).toEqual({ stripped, text: expect.stringMatching(text) })
  expect(sanitizeForDisplay(screened.text)).not.toMatch(/removed|<\w/)
})

test.each([
  ['Let me check that.', true],
  ['Well, I checked your calendar.', true],
  ["I'll set the task up. Soon.", true],
  ['It has been created.', true],
  ['Approve it in the card.', true],
  ['Here is the answer.', false],
  ['I can. You run it.', false],
  ['The illness is over; they do it.', false],
  ['', false],
])('%j announces an action: %s', (text, promises) => expect(promisesActionWithoutBlock(text)).toBe(promises))

test.each([
  ["I can't browse the web.", true],
  ['I’m unable to see your screen.', true],
  ["I can't browse the web until you turn the toggle on.", false],
  ["I can't open the app. See Settings → Apps.", false],
  ["I can't read the credentials page.", true],
  ["I can't fly.", false],
])('%j denies what the system can do: %s', (text, denies) =>
  expect(falselyDeniesCapability(text)).toBe(denies),
)
