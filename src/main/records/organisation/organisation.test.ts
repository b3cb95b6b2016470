import '../../frame/storage/testing.ts'

import { expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import {
  assignAgentToProject,
  createClient,
  createProject,
  getActiveContext,
  getAgentProjects,
  getClient,
  getProject,
  getProjectAgents,
  listClients,
  listProjects,
  registerOrganisationHandlers,
  setActiveContext,
  unassignAgentFromProject,
  updateClient,
  updateProject,
} from './index.ts'

registerOrganisationHandlers()
const names = (records: readonly { name: string }[]) => records.map(record => record.name)

test('clients are listed by name in byte order, archived ones on request, and keep what a change leaves out', () => {
  const zoo = createClient('Zoo')
  expect(zoo).toMatchObject({ color: '#7c6af7', notes: null, archived: false })
  expect(zoo.createdAt).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/)
  createClient('acme', '#123456')
  createClient('Bee')
  expect(names(listClients())).toEqual(['Bee', 'Zoo', 'acme'])

  updateClient(zoo.id, { notes: 'Pays late', archived: true })
  expect(getClient(zoo.id)).toEqual({ ...zoo, notes: 'Pays late', archived: true })
  expect(names(listClients())).toEqual(['Bee', 'acme'])
  expect(names(listClients(true))).toEqual(['Bee', 'Zoo', 'acme'])
})

test('projects are found by client, by having none, and by agent', () => {
  const client = createClient('Client')
  const site = createProject('Site', client.id)
  const own = createProject('Own')
  const old = createProject('Old', client.id, '#000000')
  expect(own).toMatchObject({ clientId: null, color: '#4a9eff', description: null })
  for (const project of [site, own, old, site]) assignAgentToProject('ada', project.id)
  assignAgentToProject('bob', old.id)
  updateProject(old.id, { archived: true })

  expect(names(listProjects())).toEqual(['Own', 'Site'])
  expect(names(listProjects({ clientId: null }))).toEqual(['Own'])
  expect(names(listProjects({ clientId: client.id, includeArchived: true }))).toEqual(['Old', 'Site'])
  expect(names(getAgentProjects('ada'))).toEqual(['Own', 'Site'])
  expect(getProjectAgents(site.id)).toEqual(['ada'])
  expect(getProjectAgents(old.id).sort()).toEqual(['ada', 'bob'])

  unassignAgentFromProject('ada', site.id)
  expect(getProjectAgents(site.id)).toEqual([])
  expect(getProject(site.id)).toEqual(site)
})

test('pages choose the active project; one that does not exist changes nothing and is told', async () => {
  const created = await request('projects:create', { name: 'Active' })
  if (!created.ok) throw new Error(created.error)
  expect(await request('context:set', created.project.id)).toEqual({ ok: true })
  expect(await request('context:set', 'none')).toMatchObject({ ok: false })
  expect(await request('context:get')).toEqual({ projectId: created.project.id })
  const unknown = { agentId: 'ada', projectId: 'none' }
  expect(await request('projects:assignAgent', unknown)).toMatchObject({ ok: false })
  expect(await request('clients:create', {} as { name: string })).toMatchObject({ ok: false })
  setActiveContext(null)
  expect(getActiveContext()).toEqual({ projectId: null })
})
