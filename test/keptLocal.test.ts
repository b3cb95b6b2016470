import { expect } from 'vitest'
import { freePort } from './process.ts'
import { startGoogle } from './services/google.ts'
import { signInAtSuite } from './services/suite.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'
import { draw, run } from './workflow.ts'

const { ollama, openai, addresses } = await startVendors()
const google = await startGoogle()
const story = storyWith(async () => ({
  addresses: {
    ...addresses,
    ...google.addresses,
    'google-callback': `http://localhost:${await freePort()}/callback`,
  },
}))

/** A paid provider before a local one. Mira may use the local one only, Otto both. */
const hire = ({ page }: AppWindow) =>
  page.evaluate(async () => {
    const { agents, providers, memoryManager, hr } = window.tavik
    const common = { defaultModel: '', enabled: true }
    await providers.add({ ...common, vendor: 'openai', name: 'OpenAI', type: 'cloud' }, 'key')
    await providers.add({ ...common, vendor: 'ollama', name: 'Ollama', type: 'local' }, '')
    const allowedProviderIds = (await providers.list()).flatMap(({ id, type }) =>
      type === 'local' ? id : [],
    )
    const look = { workspaceId: 'ws-default', icon: '', color: '#4A9EFF' }
    const { agent } = await agents.create({ ...look, name: 'Mira' })
    await agents.update(agent.id, { aiPermissions: { ...agent.aiPermissions, allowedProviderIds } })
    await agents.setTrustMode({ agentId: agent.id, mode: 'autonomous' })
    await agents.create({ ...look, name: 'Otto' })
    await memoryManager.saveConfig({ onboardingComplete: true })
    await hr.saveConfig({ agentName: 'Aria', onboardingComplete: true })
    location.reload()
  })

/** Says the word in all that it writes, and answers in whatever form it is asked for. */
const speaking =
  (word: string) =>
  ({ body }: { readonly body: unknown }) => ({
    text: JSON.stringify(body).includes('Respond ONLY with a JSON object')
      ? JSON.stringify({ summary: word, keyFacts: [word], tags: [], connections: [] })
      : `NO_ANOMALIES ${word}`,
    usage: { input: 100, output: 10 },
  })

story(
  'a paid provider hears nothing of the work that is for the local one, and the Dashboard counts them both',
  async ({ app }) => {
    await signInAtSuite(app, 'google_workspace')
    await hire(await app.window())
    const main = await app.window()
    ollama.always(speaking('Rosewater'))
    openai.always(speaking('Fine'))
    const read = ({ asked }: typeof openai) => asked.map(({ body }) => JSON.stringify(body ?? '')).join('\n')
    const finished = () =>
      main.page.evaluate(async () => {
        const tasks = await window.tavik.tasks.list('ws-default')
        return tasks.filter(({ status }) => status === 'done').length
      })
    const field = 'app.dispatch-a-task-to-your-agents-shi'

    await main.type(field, 'Mira, where is the Rosewater key?')
    await main.click('app.optimize-prompt-with-ai-magic-wand')
    await expect.poll(() => main.read(field)).toMatch(/^NO_ANOMALIES/)
    await main.type(field, 'Mira, where is the Rosewater key?')
    await main.click('app.play-click-2')
    await expect.poll(finished).toBe(1)
    await run(main, await draw(main, 'Doors', [{ name: 'Shut the Rosewater door', agent: 'Mira' }]))
    await expect.poll(finished).toBe(2)
    await main.type(field, 'Otto, count the sheep')
    await main.click('app.play-click-2')
    await expect.poll(finished).toBe(3)
    await expect.poll(() => read(openai)).toContain('the Memory Manager')

    await main.page.evaluate(async () => {
      const { agentMemory, hr, chief } = window.tavik
      await agentMemory.forceTick()
      await hr.forceReport()
      await chief.saveConfig({ onboardingComplete: true })
      await chief.chat(await chief.newSession(), 'Good morning')
    })
    for (const work of [
      'task router',
      'Memory Manager',
      'auditing',
      'synthesizing',
      'weekly HR',
      'INPUT DATA',
    ]) {
      expect(read(ollama)).toContain(work)
    }
    expect(read(openai)).toContain('the Chief agent')
    expect(read(openai)).toContain('count the sheep')
    expect(read(openai)).not.toContain('Rosewater')

    await main.show('dashboard')
    const counted = async () => {
      const lines = await main.page.getByText(/^[\d,]+ tokens · /).allTextContents()
      return lines.reduce((sum, line) => sum + Number.parseInt(line.replace(',', ''), 10), 0)
    }
    await expect.poll(counted).toBe(ollama.reported() + openai.reported())
    await main.picture('dashboard-counted', { width: 1280, height: 800 })
    await main.picture('dashboard-counted-small', { width: 960, height: 600 })
  },
)
