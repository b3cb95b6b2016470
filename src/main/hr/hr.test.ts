import { expect, test } from 'vitest'
import { enterEmptyHome, startStorage } from '../storage/testingHome.ts'

enterEmptyHome()
const { runMigrations, initWorkspace } = await startStorage()
runMigrations()
initWorkspace()
const { registerHrHandlers } = await import('./index.ts')
const { listAgents } = await import('../agents/index.ts')
const { request } = await import('../../../test/request.ts')
registerHrHandlers()

test('the HR agent comes into being once', async () => {
  await request('hr:saveConfig', { agentName: 'Aria' })
  expect(listAgents('ws-default')).toEqual([])
  const { agentId } = await request('hr:saveConfig', { onboardingComplete: true })
  await request('hr:saveConfig', { agentName: 'Clio', onboardingComplete: true })
  expect(listAgents('ws-default')).toMatchObject([{ id: agentId, name: 'Aria', privilegedRoles: ['hr'] }])
  expect(await request('hr:getConfig')).toMatchObject({ agentId, agentName: 'Clio' })
})
