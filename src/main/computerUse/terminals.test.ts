/*
 * Plays sequences of typing and key presses through `forbiddenTyping` and `lineAfter`, to see
 * whether a command pieced together from several actions is refused.
 */
import { expect, test } from 'vitest'
import type { CuAction } from '../../contract/index.ts'
import { forbiddenTyping, lineAfter } from './terminals.ts'

const type = (text: string): CuAction => ({ type: 'type', text })
const key = (name: string): CuAction => ({ type: 'key', key: name })

test.each<[forbidden: boolean, ...actions: CuAction[]]>([
  [true, type('ls\nsudo ls')],
  [true, type('su'), type('do ls')],
  [true, ...'sudo'.split('').map(key), key('space'), type('ls')],
  [false, type('echo su'), key('Return'), type('do ls')],
  [false, type('ls'), key('ctrl+c'), key('Up')],
])('whether another user’s rights are asked for: %s, for %j %j %j', (forbidden, ...actions) => {
  let line = ''
  const refusals = actions.map(action => {
    const refusal = forbiddenTyping(line, action)
    // The check comes first because `forbiddenTyping` adds the action's text to the line itself:
    // `su`, then `do ls`, is judged as `sudo ls`.
    line = lineAfter(line, action)
    return refusal
  })
  expect(refusals.some(Boolean)).toBe(forbidden)
})
