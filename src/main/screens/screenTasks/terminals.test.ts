/*
 * Plays sequences of typing, keys and clicks against a terminal's line, and checks whether a
 * refusal comes up. Each row starts from an empty line that is carried from action to action, so a
 * command split over several of them is judged as a whole.
 */
import { expect, test } from 'vitest'
import type { CuAction } from '../../../contract/index.ts'
import { forbiddenTyping, lineAfter, type TypedLine } from './terminals.ts'

const type = (text: string): CuAction => ({ type: 'type', text })
const key = (name: string): CuAction => ({ type: 'key', key: name })

// After `su` the line holds `su`, so `do ls` is judged as `sudo ls`. After `echo su` and Return it
// is empty again, and `do ls` stands alone.
test.each<[isRefused: boolean, ...actions: CuAction[]]>([
  [true, type('ls\nsudo ls')],
  [true, type('su'), type('do ls')],
  [true, type('ls\u2028sudo ls')],
  [true, ...'sudo'.split('').map(key), key('space'), type('ls')],
  [false, type('echo su'), key('Return'), type('do ls')],
  [true, type('su\\'), key('Return'), type('do ls')],
  [false, type('ls'), key('ctrl+c'), key('Up')],
  // After keys or the pointer have changed a line, it may be run only once it is typed anew.
  [true, type('udo ls'), key('Home'), type('s'), key('Return')],
  [true, type('udo ls'), key('Home'), type('s'), key('ctrl+m')],
  [true, type('xsudo'), key('ctrl+a'), key('Delete'), type('\n')],
  [true, key('Up'), key('Return')],
  [true, { type: 'right_click' }, key('Return')],
  [true, type('sud\t'), type('ls\n')],
  [true, type('sud\t ls\n')],
  [true, type('!su\n')],
  [false, key('Up'), key('ctrl+c'), type("echo 'Done!'"), key('Return')],
  [false, type('git commit -m "Done!"\n')],
])(
  'whether a command is refused that takes another user’s rights, or may: %s, for %j %j %j',
  (isRefused, ...actions) => {
    let line: TypedLine = ''
    // Judge first, then move the line on: the other way round, the action's text would count
    // twice.
    const refusals = actions.map(action => {
      const refusal = forbiddenTyping(line, action)
      line = lineAfter(line, action)
      return refusal
    })
    // One refusal anywhere in the row is enough; which action met it isn't checked.
    expect(refusals.some(Boolean)).toBe(isRefused)
  },
)
