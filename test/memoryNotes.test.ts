import { expect, vi } from 'vitest'
import { story } from './story.ts'
import { startVendors } from './vendors/index.ts'

story(
  'a result that waited for the memory manager is found after the next start',
  async ({ home, start }) => {
    const { anthropic, addresses } = await startVendors()
    anthropic.always(JSON.stringify({ summary: 'The otters were counted: seven.' }))
    home.write(
      'DuvevOV/memory/staging/waiting.json',
      JSON.stringify({
        taskId: 'task-1',
        agentName: 'Zoo Bot',
        agentId: 'zoo',
        taskText: 'Look after the animals',
        result: 'There are seven otters.',
        provider: 'Anthropic',
        createdAt: '2026-03-05T14:07:33.512Z',
        scope: { type: 'default' },
      }),
    )
    const first = await start({ home, addresses })
    const { page } = await first.window()
    await page.evaluate(async () => {
      const { providers, memoryManager } = window.tavik
      const provider = { vendor: 'anthropic', name: 'Anthropic', type: 'cloud' } as const
      await providers.add({ ...provider, defaultModel: '', enabled: true }, 'key')
      await memoryManager.saveConfig({ onboardingComplete: true })
    })
    await first.quit()

    const again = await (await start({ home, addresses })).window()
    const recall = () => again.page.evaluate(() => window.tavik.memoryVault.recall('otters'))
    await vi.waitFor(
      async () => expect(await recall()).toMatchObject([{ title: 'Look after the animals', score: 1 }]),
      { timeout: 10_000 },
    )
  },
)
