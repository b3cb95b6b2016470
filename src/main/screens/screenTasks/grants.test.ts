/*
 * Checks which approvals outlast their task, with the handlers and the table that the application
 * uses. The first test follows one grant from its making through revocation to a new one; the
 * others try terminals and classes that must not be remembered.
 */
import '../../frame/storage/testing.ts'

import { expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { registerComputerUseHandlers } from './channels.ts'
import { grantClass, hasStandingGrant } from './grants.ts'

registerComputerUseHandlers()

const APP = 'com.stockroom'
const grant = (actionClass: string, app = APP) => grantClass(DEFAULT_WS_ID, actionClass, app, 'task-1')
const live = () => request('governance:cuGrants:list', DEFAULT_WS_ID)

test('what the user allowed for good holds in that application alone, until they revoke it', async () => {
  // The second grant succeeds like the first but adds no row, which the empty rest of the list
  // shows.
  for (let times = 0; times < 2; times++) expect(grant('left_click')).toEqual({ granted: true })
  const [granted, ...others] = await live()
  expect(others).toEqual([])
  expect(granted).toMatchObject({ actionClass: 'left_click', targetApp: APP, grantedTaskId: 'task-1' })
  expect(hasStandingGrant(DEFAULT_WS_ID, 'left_click', 'com.bank')).toBe(false)
  expect(hasStandingGrant('another', 'left_click', APP)).toBe(false)

  const id = granted?.id ?? ''
  expect(await request('governance:cuGrants:revoke', id)).toBe(true)
  // The first call has set the time of revocation, so the second finds no live row.
  expect(await request('governance:cuGrants:revoke', id)).toBe(false)
  expect(hasStandingGrant(DEFAULT_WS_ID, 'left_click', APP)).toBe(false)
  grant('left_click')
  expect(await live()).toHaveLength(1)
  // The revoked row stays beside the new one: one is live, two are in the table.
  expect(db.all('SELECT id FROM cu_class_grants')).toHaveLength(2)
})

test('no command in a terminal is allowed for good, nor was it', () => {
  const terminal = 'com.apple.Terminal'
  const [grantedAt, id] = [new Date().toISOString(), 'from-an-earlier-version']
  // Goes around grantClass, which would refuse, to show that a row for a terminal counts for
  // nothing even if it exists.
  db.run(
    'INSERT INTO cu_class_grants (id, workspace_id, action_class, target_app, granted_at) VALUES (?, ?, ?, ?, ?)',
    [id, DEFAULT_WS_ID, 'type', terminal, grantedAt],
  )
  expect(hasStandingGrant(DEFAULT_WS_ID, 'type', terminal)).toBe(false)
  expect(grant('type', terminal)).toMatchObject({ granted: false })
})

test.each([
  ['key:cmd+z', null],
  ['key:cmd+q', 'never remembered'],
  ['window:Invoices', 'specific to one task'],
  ['format', 'not a classified action'],
])('%s for good: %s', (actionClass, reason) => {
  // Fixes the platform, so that combos with cmd are judged alike on every machine.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  expect(grant(actionClass)).toEqual(
    reason ? { granted: false, reason: expect.stringContaining(reason) } : { granted: true },
  )
})
