/*
 * Asks for the profile in three situations: without a chief, with one, and with a configured id
 * that belongs to no agent. The first and the last have to give the same empty answer.
 */
import '../../frame/storage/testing.ts'

import { expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { saveChiefConfig } from '../../frame/settings/index.ts'
import { createChiefAgent, readAgentFile } from '../../records/agents/index.ts'
import { registerProfileHandler } from './profile.ts'

test('there is a profile of the user once there is a chief to keep it', async () => {
  registerProfileHandler()
  const none = { exists: false, content: '' }
  expect(await request('profile:readUser')).toEqual(none)
  const { id } = createChiefAgent('Kaelo', 'warm')
  saveChiefConfig({ agentId: id })
  const content = readAgentFile(id, 'User.md')
  expect(await request('profile:readUser')).toEqual({ exists: true, content })
  // Here an id is set, so the handler does try to read; the empty answer comes from its fallback.
  saveChiefConfig({ agentId: 'gone' })
  expect(await request('profile:readUser')).toEqual(none)
})
