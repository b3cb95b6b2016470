/*
 * Runs single replies through `stepAfter` and checks the kind of step, its words and whether the
 * model now counts as told how an action is written.
 */
import { expect, test } from 'vitest'
import { BEGUN, stepAfter, type TurnState } from './state.ts'

const call = '<capability_action>{"id":"notes.add","params":{}}</capability_action>'
const bare = '{"name":"notes.add","parameters":{}}'

// Four rounds are the cap, so the same call that is otherwise carried out leads to a summing up.
test.each<[reply: string, state: Partial<TurnState>, kind: string, words: string]>([
  [`Noting. ${call}`, {}, 'act', ''],
  [`Noting. ${call}`, { rounds: 4 }, 'sumUp', 'Noting.'],
  [bare, {}, 'correct', ''],
  ['<tool_call>{"a":1}</tool_call>', {}, 'correct', ''],
  ['It is done.', {}, 'judge', 'It is done.'],
  ['It is done.', { hasClaimed: true }, 'answer', 'It is done.'],
  ['STANDS', { hasClaimed: true }, 'answer', ''],
])('after “%s” with %j follows: %s', (reply, state, kind, words) => {
  const [next, step] = stepAfter(
    { ...BEGUN, ...state },
    { reply, isQuoting: false, cutOff: null },
    true,
    true,
  )
  expect([step.kind, 'words' in step ? step.words.trim() : '']).toEqual([kind, words])
  // An invented tool block is corrected too, but only the bare call sets this.
  expect(next.isToldHow).toBe(reply === bare)
})
