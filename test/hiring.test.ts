import { readFileSync, writeFileSync } from 'node:fs'
import { expect } from 'vitest'
import type { DispatchContext } from '../src/main/capabilities/index.ts'
import type { App } from './app.ts'
import { storyWith } from './story.ts'

const story = storyWith(() => ({ fromSources: true }))

const context: DispatchContext = {
  workspaceId: 'ws-default',
  chiefAgentId: '',
  sessionId: 'a-conversation',
  approved: false,
  triggeringMessage: '',
}

async function hireByHand(app: App, name: string) {
  const main = await app.window()
  await main.invoke('app.openSettings')
  await main.click('settings.tab.agents')
  await main.click('settings.agents.newAgent')
  await main.type('wizard.agent.name', name)
  await main.click('wizard.agent.next')
  await main.type('wizard.agent.jobTitle', 'Data Clerk')
  await main.control('wizard.agent.department').selectOption('finance')
  for (let step = 2; step < 6; step++) await main.click('wizard.agent.next')
  await main.click('wizard.agent.save')
  await main.control('wizard.agent.save').waitFor({ state: 'detached' })
  return main
}

const stored = (app: App, name: string) => app.home.query('SELECT * FROM agents WHERE name = ?', name)

story('an agent hired by the chief is stored like one hired by hand', async ({ app }) => {
  const { page } = await hireByHand(app, 'Mira')
  await page.waitForFunction(() => window.__tvkPlayer)
  await page.evaluate(() => window.__tvkPlayer.setReducedMotion(true))
  const juno = { name: 'Juno', role: 'Data Clerk', department: 'Finance' }
  expect(await app.call('capabilities', 'dispatchDescriptor', 'agent.create', juno, context)).toMatchObject({
    status: 'done',
  })

  const [byHand] = stored(app, 'Mira')
  const own = { id: expect.any(String), meta: expect.any(String), name: 'Juno' }
  expect(stored(app, 'Juno')).toEqual([{ ...byHand, ...own }])
  expect(JSON.parse(String(byHand?.app_permissions))).toHaveLength(24)
})

story('of two edits of one file, on disk and in the editor, neither is lost', async ({ app }) => {
  const main = await hireByHand(app, 'Otto')
  const id = stored(app, 'Otto')[0]?.id
  const file = app.home.inside(`DuvevOV/workspace/agents/${id}/Soul.md`)
  const shown = () => main.read('settings.agent-file-content')
  await main.click(`settings.files.${id}`)
  await expect.poll(shown).toContain('# Soul — Otto')

  writeFileSync(file, 'From the notes vault.')
  await main.type('settings.agent-file-content', 'From the editor.')
  await main.click('settings.save-3')
  await main.page.getByText('This file changed on disk since you opened it').waitFor()
  expect(readFileSync(file, 'utf8')).toBe('From the notes vault.')
  expect(await shown()).toBe('From the editor.')

  await main.click('settings.reload-2')
  await expect.poll(shown).toBe('From the notes vault.')
  expect(await main.read('settings.agent-file-set-aside')).toBe('From the editor.')
  await main.type('settings.agent-file-content', 'From both.')
  await main.click('settings.save-3')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('From both.')
})
