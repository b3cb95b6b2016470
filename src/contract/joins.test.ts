/*
 * Writes small graphs of steps as short strings and checks at which steps alternativeJoins finds
 * that a run can arrive by only one of several connections. The result is spread into an array, so
 * a case without such a step expects an empty one.
 */
import { expect, test } from 'vitest'
import { alternativeJoins } from './joins.ts'

const drawn = (...ways: readonly string[]) =>
  ways.map(way => {
    // “D > A: Yes” becomes a connection from D to A with the label “Yes”; without a colon, the
    // label is null. Step names must be a single character, or nothing matches.
    const [, fromStepId = '', toStepId = null, branchLabel = null] = /^(.) > (.)(?:: (.+))?$/.exec(way) ?? []
    return { fromStepId, toStepId, branchLabel }
  })

test.each([
  ['two answers lead there over steps of their own', ['D > A: Yes', 'D > B: No', 'A > Z', 'B > Z'], ['Z']],
  ['one answer leads there at once', ['D > Z: Yes', 'D > B: No', 'B > Z'], ['Z']],
  [
    'what follows goes side by side and meets again, which all must do',
    ['D > A: Yes', 'D > B: No', 'A > Z', 'B > Z', 'Z > T', 'Z > U', 'T > V', 'U > V'],
    ['Z'],
  ],
  ['only one answer leads there', ['D > A: Yes', 'D > B: No', 'A > Z', 'C > Z'], []],
  ['nothing is decided', ['R > A', 'R > B', 'A > Z', 'B > Z'], []],
  ['a check beside the decision must be done, too', ['D > Z: Yes', 'D > Z: No', 'C > Z'], []],
  [
    'one answer brings a check and what is checked',
    ['D > A: Yes', 'D > C: Yes', 'A > Z', 'C > Z', 'D > Z: No'],
    [],
  ],
  [
    'one answer leads to another decision',
    ['D > A: Yes', 'D > E: No', 'E > Z: Now', 'E > B: Later', 'A > Z', 'B > Z'],
    ['Z'],
  ],
])('where %s', (_case, ways, joins) => {
  expect([...alternativeJoins(drawn(...ways))]).toEqual(joins)
})
