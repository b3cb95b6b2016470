import { expect, test } from 'vitest'
import { effectOfTool, onlyEnters } from './action.ts'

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

test.each([
  ['create_contact', true],
  ['append_row_to_sheet', true],
  ['create_email_draft', true],
  ['update_customer', true],
  ['send_draft', false],
  ['email_customer', false],
  ['create_customer_message', false],
  ['create_calendar_entry', false],
  ['place_order', false],
])('%s only enters something: %s', (name, isSo) => expect(onlyEnters(name)).toBe(isSo))
