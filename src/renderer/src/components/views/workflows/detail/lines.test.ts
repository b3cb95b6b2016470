/*
 * Checks how the lines between steps change when the user draws or cuts one, or adds or deletes a
 * step. Lines and changes are written as short texts, which helpers turn into calls to the real
 * functions and back into text to compare. Tables cover single situations, and a last test draws
 * hundreds of generated workflows in mixed order.
 */
import { expect, test } from 'vitest'
import type { StepEdge } from '../../../../../../contract/index.ts'
import { type Lines, triggerId } from '../../../../../../contract/lines.ts'
import { takenBy, withLine, withoutLines, withoutStep, withStep } from './lines.ts'

const TRIGGER = triggerId('w')

/** A line such as "ab", or "ab:Yes" for an answer. "-" is the trigger at the beginning, and no step at the end. */
function line(text: string): StepEdge {
  // “ab:Yes” splits into “ab” and “Yes”, and “ab” then into its two characters, so a step's id
  // here is a single letter.
  const [ends = '', branchLabel = null] = text.split(':')
  const [from = '', to = ''] = ends
  const fromStepId = from === '-' ? TRIGGER : from
  const toStepId = to === '-' ? null : to
  // With inOrder false, the line counts as drawn by the user. Its id is its text, so the same text
  // drawn twice has the same id.
  return { id: text, fromStepId, toStepId, toWorkflowId: null, branchLabel, inOrder: false }
}

/** Those in order have a dot behind them. */
const shown = (lines: Lines) =>
  lines.map(({ fromStepId, toStepId, branchLabel, inOrder }) => {
    const ends = `${fromStepId === TRIGGER ? '-' : fromStepId}${toStepId ?? '-'}`
    return `${ends}${branchLabel ? `:${branchLabel}` : ''}${inOrder ? '.' : ''}`
  })

/**
 * Built with withStep itself, one step at a time: “abc” gives “-a. ab. bc.”. The “w” has to be the
 * id behind TRIGGER, as withStep looks for the end of the runs from there.
 */
const inOrder = (steps: string): Lines =>
  [...steps].reduce<Lines>((lines, step) => withStep(lines, 'w', step), [])

/** Each change is a line to draw, one to cut ("!ab"), a step to delete ("x") or a new one ("+x"). */
const changed = (steps: string, ...changes: readonly string[]) =>
  changes.reduce<Lines>((lines, change) => {
    // The prefixes are told apart before the rest falls through to withLine, which would take “+d”
    // for a line from “+” to “d”.
    if (change.startsWith('+')) return withStep(lines, 'w', change.slice(1))
    if (change.length === 1) return withoutStep(lines, change)
    if (!change.startsWith('!')) return withLine(lines, line(change))
    // The dot is removed before comparing, so “!ab” cuts the line whether it was drawn or stands
    // in order. An answer has to be named in full, as in “!bc:Yes”.
    const cut = lines.filter((_line, index) => shown(lines)[index]?.replace('.', '') === change.slice(1))
    return withoutLines(lines, cut)
  }, inOrder(steps))

// Each row has a rule, the steps, the changes in turn, and the lines expected. With “abcd” and
// “ac”, only a and c are reached by the trigger's line and the drawn one, so the lines in order
// stay. After “cd ac -b -a”, drawn lines reach all four steps, and no line in order is left.
test.each([
  ['steps that nobody has connected run in their order', 'abc', '', '-a. ab. bc.'],
  ['one more line passes no approval', 'abcd', 'ac', '-a. ab. bc. cd. ac'],
  ['nor do two', 'abcde', 'ac ad', '-a. ab. bc. cd. de. ac ad'],
  ['nor do two by way of a new step', 'abc', '+d ad dc', '-a. ab. ad bc. dc'],
  ['nor does one to the second of two approvals', 'abcd', '-b ac', '-a. -b ac bc. cd.'],
  ['in whatever order they are drawn', 'abcd', 'ac -b', '-a. -b ac bc. cd.'],
  ['also if others are drawn again', 'abcd', 'cd ac -b', '-a. -b ac bc. cd'],
  ['until there is one to every step', 'abcd', 'cd ac -b -a', '-a -b ac cd'],
  ['also behind an answer', 'abcd', 'bc:Yes ad', '-a. ab. bc:Yes cd. ad'],
  ['nor does a deletion', 'abcd', 'ab ad c', '-a. ab ad bd.'],
  ['nor ends an answer with it', 'abcd', 'ab:Yes ad:No cd c', '-a. ab:Yes ad:No bd'],
  ['nor does a step that is in its place', 'abcd', 'ac bc !ab cd', '-a. ac bc cd'],
  ['nor does what no run comes to meanwhile', 'abcde', 'ae:No eb', '-a. ae:No bc. cd. eb'],
  ['what follows one answer doesn’t follow the other', 'abcde', 'bc:Yes bd:No ce', '-a. ab. bc:Yes bd:No ce'],
  ['nor waits for it', 'abcde', 'ad bc:No bd:Yes', '-a. ab. ad bc:No bd:Yes de.'],
  ['nor twice for one step', 'abce', 'bc:Yes +d bd:No cd de', '-a. ab. bc:Yes bd:No cd de'],
  ['also beside a step that isn’t connected', 'abcde', 'bd:No be:Yes', '-a. ab. bd:No be:Yes cd.'],
  ['an approval stands before both', 'abc', 'ab:Yes ac:No bc +d dc', '-a. ab:Yes ac:No ad:No. bc bd. dc'],
  ['a decision’s answers take the place of its line', 'abcd', 'bd:Yes', '-a. ab. bd:Yes cd.'],
  ['a line upwards moves its step', 'abcd', 'cb', '-a. ac. bd. cb'],
  ['to the first place, too', 'abc', 'ca', '-c. ab. ca'],
  ['what followed an approval waits for it in its new place', 'abcd', 'ac cb', '-a. ac bd. cb'],
  ['also where another line is drawn past that', 'abcd', 'ac db', '-a. ac ad. bc. db'],
  ['with what was drawn before it', 'abcde', 'cd da', '-c. ab. be. cd da'],
  ['also before an answer', 'abc', 'ab:Yes ac:No +d bd db', '-a. ab:Yes ac:No db bd'],
  ['an answer upwards closes a circle', 'abc', 'ca:No', '-a. ab. bc. ca:No'],
  ['until the trigger’s line is drawn to the beginning', 'abc', 'ca:No -c', 'ab. ca:No -c'],
  ['a line that nobody has drawn closes none', 'abcdef', 'ec:No ef:Yes fa', '-e. ab. cd. ec:No ef:Yes fa'],
  [
    'a new step waits for the answer to what it stands before',
    'abc',
    'ab:Yes ac:No +d db',
    '-a. ab:Yes ac:No ad:Yes. db',
  ],
  ['no step goes in front with one to which no run comes', 'abcde', 'ad:No ec', '-a. ad:No bc. de. ec'],
  ['and a circle takes nothing away', 'abc', 'bc cb !cb', '-a. ab. bc'],
  ['what is cut isn’t connected', 'abcd', '!bc', '-a. ab. cd.'],
  ['and takes no other line with it', 'abcde', 'ad !ab ab', '-a. ab ad bc. cd. de.'],
  ['an answer that is cut ends the run', 'abc', 'bc:Yes !bc:Yes', '-a. ab. b-:Yes'],
  ['a new step follows the end, past what is cut', 'abc', '!bc +d', '-a. ab. bd.'],
  ['and none of several', 'abc', '-c +d', '-a. ab. -c'],
  ['what followed a deleted step follows the one before it', 'abc', 'b', '-a. ac.'],
  ['the step after the first one begins', 'abc', 'a', '-b. bc.'],
  ['behind a deleted decision, nothing runs', 'abcd', 'bc:Yes bd:No b', '-a.'],
])('%s', (_what, steps, changes, expected) => {
  const lines = changed(steps, ...changes.split(' ').filter(Boolean))
  // Both sides are sorted, since the position of a line in the array isn't what these rows check.
  expect(shown(lines).toSorted()).toEqual(expected.split(' ').toSorted())
})

// Each row has the steps, the changes made before, the line drawn last, and what it takes away. In
// the first, a's answers lead to b and c, and c leads on to d in order. Once “bd” is drawn, “cd.”
// would make d follow both answers, so it goes and is reported.
test.each([
  ['where two answers meet', 'abcd', 'ab:Yes ac:No', 'bd', 'cd.'],
  ['once there is a line to every step', 'abc', '-a ac', '-b', 'bc.'],
  ['where a step no longer runs', 'abcd', 'ab', 'bd:Yes', 'bc.'],
  ['but not what was meant to go', 'abcd', 'bc:Yes', 'bd:No', ''],
  ['nor where a new step comes into the middle', 'abcd', 'ad', 'db', ''],
])('what a line takes away is told %s', (_when, steps, changes, drawn, expected) => {
  const before = changed(steps, ...changes.split(' '))
  const wanted = [line(drawn)]
  // takenBy gets the state before and after, because a line that is gone isn't reported if one of
  // its steps still follows the other.
  expect(shown(takenBy(wanted, before, wanted.reduce(withLine, before))).join(' ')).toBe(expected)
})

test.each([
  ['the same answer elsewhere', 'bd:Yes', '-a. ab. b-:No. bd:Yes cd.'],
  ['another answer', 'bd:Urgent', '-a. ab. bd:Urgent cd.'],
])('what a panel has only offered makes way for %s', (_what, drawn, expected) => {
  // An answer with inOrder true is one that a panel offered and nobody chose. “bd:Yes” replaces
  // only the offered Yes, while “bd:Urgent” is a new answer and removes both offers, since the
  // offered No leads nowhere.
  const offered = ['bc:Yes', 'b-:No'].map(text => ({ ...line(text), inOrder: true }))
  const lines = [...offered, line(drawn)].reduce<Lines>(withLine, inOrder('abcd'))
  expect(shown(lines).toSorted().join(' ')).toBe(expected)
})

test('a panel that is open while the next step is deleted still knows its line', () => {
  const lines = changed('a', '+b', '+c')
  // The second line is the one from a to b. When b is deleted, the line from a to c that bridges
  // the gap has to keep this id.
  const [, next] = lines
  expect(withoutStep(lines, 'b').find(({ toStepId }) => toStepId === 'c')?.id).toBe(next?.id)
})

/** Numbers below `limit` that look like chance and are the same each time. */
function numbersFrom(seed: number) {
  let last = seed
  return (limit: number) => {
    // The product stays far below the largest exact integer of a number, so no digits are lost. A
    // seed of 0 would give nothing but zeros; the seeds used here start at 7919.
    last = (last * 48271) % 2147483647
    return last % limit
  }
}

test('what is drawn whole is what there is, in whatever order its lines were drawn', () => {
  for (let seed = 1; seed <= 500; seed++) {
    const below = numbersFrom(seed * 7919)
    // Gives each item a number and sorts by it, so the order depends on the seed alone and a
    // failure can be repeated.
    const shuffled = <Item>(items: readonly Item[]) =>
      items
        .map(item => [below(1e6), item] as const)
        .toSorted(([one], [other]) => one - other)
        .map(([, item]) => item)
    // below(5) is 0 to 4, so there are three to seven steps.
    const steps = 'abcdefg'.slice(0, 3 + below(5))
    const order = shuffled([...steps])
    const decides = new Set(order.filter(() => below(4) === 0))
    const drawn = new Set([`-${order[0]}`])
    for (const [index, step] of order.entries()) {
      // The limit is drawn anew in each round: the first always runs, the second in about half the
      // cases, a third never. The first step gets no line here, as it has the trigger's.
      for (let lines = 0; index > 0 && lines <= below(2); lines++) {
        // Only steps earlier in the mixed order are chosen, so the lines form no circle and each
        // step is reached from the trigger.
        const from = order[below(index)] ?? ''
        drawn.add(`${from}${step}${decides.has(from) ? `:${['Yes', 'No'][below(2)]}` : ''}`)
      }
    }
    // The steps start out connected alphabetically, which the mixed order mostly contradicts. As
    // drawn lines reach each step in the end, none of those in order may remain. The steps are
    // passed as the message for a failure.
    expect(shown(changed(steps, ...shuffled([...drawn]))).toSorted(), steps).toEqual([...drawn].toSorted())
  }
})
