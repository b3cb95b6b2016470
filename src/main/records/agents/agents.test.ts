import '../../frame/storage/testing.ts'

import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, describe, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { USED_BY_OTHERS } from '../../../contract/agents.ts'
import type { AIPermissions } from '../../../contract/index.ts'
import { listEvents } from '../../frame/events/index.ts'
import { DEFAULT_WS_ID, db, getAppPref, WORKSPACE_PATH } from '../../frame/storage/index.ts'
import {
  addTokensUsed,
  agentFolderPath,
  createAgent,
  createChiefAgent,
  createHrAgent,
  deleteAgent,
  findGone,
  getAgent,
  incrementAgentTaskCount,
  listAgents,
  registerAgentHandlers,
  updateAgent,
  updateAgentStatus,
} from './index.ts'

registerAgentHandlers()

const look = { workspaceId: DEFAULT_WS_ID, icon: '🦊', color: '#112233' }
const DEFAULT_PROMPT =
  'You are General Assistant in the operations department. Complete tasks efficiently. You communicate in a ' +
  'clear, professional manner and produce well-structured prose. Your areas of expertise include: general tasks.'

test('an agent made from little more than a name has a prompt, and permissions of the right kinds only', () => {
  const raw = { allowedTools: ['search'], maxTokensPerTask: '500', isRoot: true } as unknown as AIPermissions
  const agent = createAgent({ ...look, name: 'Zed', aiPermissions: raw })
  expect(agent).toMatchObject({ status: 'idle', systemPrompt: DEFAULT_PROMPT, privilegedRoles: [] })
  expect(agent.aiPermissions).toEqual({
    allowedTools: ['search'],
    allowedProviderIds: [],
    maxTokensPerTask: 1000,
  })
  expect(getAgent(agent.id)).toEqual(agent)
})

test('an agent stored with half a role, or a damaged one, has what is missing filled in', () => {
  const { id, role, profile } = createAgent({ ...look, name: 'Half' })
  const store = (column: string, text: string) =>
    db.run(`UPDATE agents SET ${column} = ? WHERE id = ?`, [text, id])
  store('role_data', '{"jobTitle": "Cook", "department": 7, "expertiseTags": ["soup", null]}')
  store('profile_data', '{"avatarUrl": "file:///a.png", "workStyle": null}')
  store('meta', '{}')
  expect(getAgent(id)).toMatchObject({
    meta: { tasksCompleted: 0 },
    role: { ...role, jobTitle: 'Cook', expertiseTags: ['soup'] },
    profile: { ...profile, avatarUrl: 'file:///a.png' },
  })
  store('role_data', '{"jobTitle": "Co')
  expect(listAgents(DEFAULT_WS_ID).find(agent => agent.id === id)?.role).toEqual(role)
})

test('an update makes the prompt anew unless it brings one, and keeps what it leaves out', () => {
  const agent = createAgent({ ...look, name: 'Ada', systemPrompt: 'Be Ada.' })
  expect(updateAgent(agent.id, { systemPrompt: 'Be brief.' })).toMatchObject({ systemPrompt: 'Be brief.' })
  const renamed = updateAgent(agent.id, { name: 'Bea', systemPrompt: '' })
  expect(renamed).toMatchObject({ name: 'Bea', color: '#112233', systemPrompt: DEFAULT_PROMPT })

  const profile = { ...agent.profile, systemPromptOverride: '  Speak in verse. ' }
  expect(updateAgent(agent.id, { profile })).toMatchObject({ profile, systemPrompt: 'Speak in verse.' })
  expect(updateAgent('nobody', { name: 'Bea' })).toBeNull()
})

test('finished tasks are counted beside whatever else an agent’s meta holds', () => {
  const { id, meta } = createAgent({ ...look, name: 'Cy' })
  db.run('UPDATE agents SET meta = ? WHERE id = ?', [JSON.stringify({ ...meta, origin: 'import' }), id])
  incrementAgentTaskCount(id)
  for (const tokens of [120, null, 3]) addTokensUsed(id, tokens)
  expect(getAgent(id)?.meta).toMatchObject({
    ...{ tasksCompleted: 1, totalTokensUsed: 123, answersNotCounted: 1, origin: 'import' },
  })
  deleteAgent(id)
  addTokensUsed(null, 7)
  expect(JSON.parse(getAppPref(USED_BY_OTHERS) ?? '')).toEqual({ totalTokensUsed: 130, answersNotCounted: 1 })
})

test('system agents can be given a status, and be neither changed nor deleted', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const [{ id }, role] of [
    [createChiefAgent('Kaelo', 'warm'), 'chief'],
    [createHrAgent('Hana'), 'hr'],
  ] as const) {
    const before = getAgent(id)
    const blocked = (operation: string) =>
      `[Agents] Blocked attempt to ${operation} system agent ${id} (${role}) — ` +
      'system agents are immutable via the generic path'
    expect(() => updateAgent(id, { name: 'Mallory' })).toThrow(blocked('update'))
    expect(() => deleteAgent(id)).toThrow(blocked('delete'))
    expect(error).toHaveBeenLastCalledWith(blocked('delete'))
    updateAgentStatus(id, 'running')
    expect(getAgent(id)).toEqual({ ...before, status: 'running' })
  }
})

test('an agent whose folder can’t be made isn’t stored', () => {
  const agents = listAgents(DEFAULT_WS_ID)
  const folder = join(WORKSPACE_PATH, 'agents')
  renameSync(folder, `${folder}.aside`)
  writeFileSync(folder, 'in the way')
  expect(() => createAgent({ ...look, name: 'Lone' })).toThrow(folder)
  rmSync(folder)
  renameSync(`${folder}.aside`, folder)
  expect(listAgents(DEFAULT_WS_ID)).toEqual(agents)
})

test('pages create, change and delete agents, and the event log tells', async () => {
  const { agent } = await request('agent:create', { ...look, name: 'Dot' })
  await request('agent:update', agent.id, { name: 'Dora' })
  expect((await request('agent:list', DEFAULT_WS_ID)).at(-1)).toMatchObject({ id: agent.id, name: 'Dora' })
  expect(await request('agent:delete', agent.id)).toBe(true)
  expect(await request('agent:delete', agent.id)).toBe(false)
  expect(await request('agent:get', agent.id)).toBeNull()
  expect(existsSync(agentFolderPath(agent.id))).toBe(true)
  expect(listEvents(DEFAULT_WS_ID).map(({ type, payload }) => [type, payload])).toEqual([
    ['AgentDeleted', { agentId: agent.id, name: 'Dora' }],
    ['AgentUpdated', { agentId: agent.id, name: 'Dora' }],
    ['AgentSpawned', { agentId: agent.id, name: 'Dot', role: 'General Assistant' }],
  ])
})

describe('once agents are deleted', () => {
  beforeAll(() => {
    createAgent({ ...look, name: 'Otto' })
    for (const name of ['Anna', 'Marketing Assistant', 'Text-Assistent', 'Otto Müller', '田中']) {
      deleteAgent(createAgent({ ...look, name }).id)
    }
  })

  test.each([
    'Write our Marketing plan. Otto should do it.',
    'Marketing needs a plan',
    'Book a table for Anna and me',
    'Anna is coming on Friday. Find a restaurant.',
    'Write Anna a letter about the party',
    'Schreib Anna, dass ich später komme',
    'Invite Anna to dinner on Friday',
    'Otto, please',
    'Hey Otto, what did Anna say?',
    'Schreib mir einen Text',
    'Schreib einen Text: Die Lampen sind da.',
    'Ein Text über Lampen, bitte',
  ])('“%s” is still done', request => expect(findGone(request)).toBeNull())

  test.each([
    ['Anna, sum up the diary', 'Anna'],
    ['hey anna, sum up the diary', 'Anna'],
    ['Kaelo, please ask Anna to sum up the diary', 'Anna'],
    ['Marketing: sum up the diary', 'Marketing Assistant'],
    ['Ask Otto Müller to sum up the diary', 'Otto Müller'],
    ['田中さん、日記をまとめて', '田中'],
  ])('“%s” is for nobody else', (request, name) => expect(findGone(request)).toBe(name))
})
