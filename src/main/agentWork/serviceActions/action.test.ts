/*
 * Checks how a server's hints and the words in a tool's name together settle its effect.
 */
import { expect, test } from 'vitest'
import { effectOfTool } from './action.ts'

// `destructiveHint: false` can't turn `send_email` into `adds`, and without hints
// `revoke_permission` counts as `overwrites`, because none of its words is known.
test.each([
  ['send_email', { destructiveHint: false }, 'acts'],
  ['postMessage', { destructiveHint: false }, 'acts'],
  ['create_label', { destructiveHint: false }, 'adds'],
  ['create_event', { destructiveHint: false }, 'adds'],
  ['send_email', { destructiveHint: true }, 'overwrites'],
  ['list_posts', { readOnlyHint: true }, 'reads'],
  ['send_email', {}, 'acts'],
  ['create_permission', { destructiveHint: false }, 'acts'],
  ['revoke_permission', {}, 'overwrites'],
] as const)('%s, of which its server says %j, counts as %s', (name, annotations, effect) => {
  expect(effectOfTool({ name, description: '', annotations, inputSchema: {} })).toBe(effect)
})
