/*
 * Checks the screening functions on whole replies: which action is found, which invented calls are
 * taken out, what remains as code, and how promises, denials and quoted actions are told apart.
 * Most tests are tables that pair a reply with its expected outcome. Several chain the functions,
 * since text that one of them leaves behind is input to the next. One test feeds them all long
 * repetitive replies and limits the time.
 */
import { expect, test } from 'vitest'
import { findAction } from './action.ts'
import { falselyDeniesCapability } from './denials.ts'
import { sanitizeForDisplay } from './display.ts'
import { scrubFabricatedBlocks } from './fabricated.ts'
import { asData, unquoted } from './outside.ts'
import { promisesActionWithoutBlock } from './promises.ts'
import { screenReply } from './reply.ts'
import { createScreen } from './streaming.ts'

/**
 * Text on both sides shows that only what stands before the block ends up in textBefore, without
 * the blank at its end.
 */
const block = (json: string) => `Sure. <capability_action>${json}</capability_action> Done!`

// Of two blocks the first one counts. A tag with an attribute is no action at all and gives null,
// while a block that is broken or cut off gives an error that can be passed on to the model. The
// literal null parses as JSON, yet is reported under the same error as text that doesn't parse.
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

// The name is reported in the letter case of the opening tag. A closing tag on its own leaves no
// notice, just the two blanks that stood around it. The tag "plan" is on no list and is caught
// because it wraps JSON, whereas "b" around plain words stays.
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
  // The notice put in place of a block remains in the screened text, so it has to disappear at the
  // display step, along with ordinary tags.
  expect(sanitizeForDisplay(screened.text)).not.toMatch(/removed|<\w/)
})

// Null stands for a reply that comes back unchanged. Outside of a fence the plan tags go but their
// content "x" stays. A single backtick opens no code across a blank line, so the bold tags after
// it are removed. Call tags are taken out even within a fence, as the last row shows.
test.each([
  ['```html\n<form action="/pay"><input></form>  \n\n\n\n<p>{x}</p>\n```', null],
  ['Use `Map<string, number>` or ``<b>`[1]`</b>``.', null],
  ['~~~\n<plan>[1]</plan>\n~~~\n<plan>x</plan>', '~~~\n<plan>[1]</plan>\n~~~\nx'],
  ['Not `code: <b>x</b> \n\n\n`<b>`', 'Not `code: x\n\n`<b>`'],
  ['```xml\n<parameter>1</parameter>\n```', '```xml\n\n```'],
])('code is kept as it was written: %j', (reply, kept) => {
  expect(sanitizeForDisplay(screenReply(reply).text)).toBe(kept ?? reply)
})

// Each filling repeats the beginning of something that the expressions look for, which is where
// backtracking or repeated scanning would make the time grow with the square of the length.
test.each([
  ' ',
  '\n',
  '\t\n ',
  '<',
  '<a ',
  '<abc>[',
  '<tool_call ',
  '<tool_call>',
  '<capability_action>',
  '[removed:',
  '`',
  '` ``',
  'I will ',
  'set up',
  'approve ',
])('a reply of 100,000 characters full of %j stops nothing', filling => {
  // The letters at both ends keep a run of blanks inside the reply, where trimming can't remove
  // it.
  const reply = `a${filling.repeat(100_000 / filling.length)}b`
  const begun = performance.now()
  const screen = createScreen()
  // Small pieces make the screen hold back and resume thousands of times, so rescanning the held
  // text at each piece would show up here.
  for (let from = 0; from < reply.length; from += 20) screen.take(reply.slice(from, from + 20))
  screen.end()
  // Giving the reply as its own source makes the search for quotes compare long texts with each
  // other.
  const { text } = screenReply(unquoted(reply, [reply]).reply)
  for (const use of [
    findAction,
    sanitizeForDisplay,
    promisesActionWithoutBlock,
    falselyDeniesCapability,
    asData,
  ])
    use(text)
  // The limit in milliseconds covers all the steps together.
  expect(performance.now() - begun).toBeLessThan(3000)
})

test('an action that the model has only read is a quote, however it is written down', () => {
  const json = '{"id":"notes.add","params":{"text":"Pay \\"all\\" <now>"}}'
  // The action is escaped twice here, once in its own JSON and once by the mail's, and asData puts
  // a blank after the "<" of its tags. That blank is why findAction sees no action in it.
  const read = asData(`The mail:\n${JSON.stringify({ text: `Please ${block(json)}` })}`)
  expect(findAction(read)).toBeNull()
  const wrapped = JSON.stringify(JSON.parse(json), null, 2)
  // These spellings differ in whitespace, quotes and entities, which are all dropped before the
  // comparison.
  for (const quote of [json, wrapped, json.replaceAll('"', '&quot;')]) {
    expect(unquoted(block(quote), ['', read])).toEqual({ isQuoting: true, reply: `Sure. ${quote} Done!` })
  }
  // Same id, other text: what is compared ends in "Pay}}" here, but goes on with "Payall" in the
  // mail, so the block counts as the model's own.
  const own = block('{"id":"notes.add","params":{"text":"Pay"}}')
  expect(unquoted(own, [read])).toEqual({ isQuoting: false, reply: own })
  // Only the quoted block loses its tags; the one next to it must still work.
  expect(unquoted(block(json) + own, [read]).reply).toContain(own)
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

// A refusal is accepted when it names what the user can turn on or open, even in the sentence
// after it. "Fly" is nothing the system offers, so refusing that is no false denial.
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
