/*
 * Checks on small graphs, written as text, which steps branchJoins finds where different answers
 * of one decision meet.
 */
import { expect, test } from 'vitest'
import { branchJoins } from './branchJoins.ts'

const drawn = (...ways: readonly string[]) =>
  ways.map(way => {
    // “D > A: Yes” gives a line from D to A with the label Yes; without a colon, the label is
    // null.
    const [, fromStepId = '', toStepId = null, branchLabel = null] = /^(.) > (.)(?:: (.+))?$/.exec(way) ?? []
    return { id: way, fromStepId, toStepId, toWorkflowId: null, branchLabel }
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
])('where %s', (_case, ways, joins) => {
  expect([...branchJoins(drawn(...ways))]).toEqual(joins)
})
