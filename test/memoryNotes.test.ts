/*
 * Checks that memory notes can be found again, first for a result left over from an earlier run
 * and then among hundreds of notes. Both stories write files into the home before the application
 * starts, so it meets them as existing data. They then search through the page's own calls, the
 * search field or the chief's `memory.read`.
 */
import { expect } from 'vitest'
import { story } from './story.ts'
import { startVendors } from './vendors/index.ts'

story(
  'a result that waited for the memory manager is found after the next start',
  async ({ home, start }) => {
    const { anthropic, addresses } = await startVendors()
    anthropic.always(JSON.stringify({ summary: 'The otters were counted: seven.' }))
    // Stands for a task's result that was put aside while no memory manager was set up.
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
    // A note without the word searched for. It must not turn up in the recall, whose expected list
    // has one entry.
    home.write('DuvevOV/memory/vault/milk.md', 'Buy milk')
    const first = await start({ home, addresses })
    const main = await first.window()
    await main.show('memory')
    await main.page.getByText('1 result waits to become notes. Set up the memory manager').waitFor()
    await main.page.evaluate(async () => {
      const { providers, memoryManager } = window.tavik
      const provider = { vendor: 'anthropic', name: 'Anthropic', type: 'cloud' } as const
      await providers.add({ ...provider, defaultModel: '', enabled: true }, 'key')
      await memoryManager.saveConfig({ onboardingComplete: true })
    })
    // Quits right after the setup, so that the second start has to cope with whatever is still
    // waiting.
    await first.quit()

    const again = await (await start({ home, addresses })).window()
    const recall = () => again.page.evaluate(() => window.tavik.memoryVault.recall('otters'))
    // The title comes from the task's text, which doesn't mention otters; the match comes from the
    // body of the note.
    await expect.poll(recall).toMatchObject([{ title: 'Look after the animals', score: 1 }])
  },
)

story(
  'of hundreds of notes the oldest is reached by a word, by going on, and by the chief',
  async ({ home, start }) => {
    for (let n = 0; n < 450; n++) {
      // Date.UTC carries days beyond the month over: n = 0 is 1 January 2025 and n = 449 is 26
      // March 2026. Day 0 is therefore the oldest.
      const day = new Date(Date.UTC(2025, 0, 1 + n)).toISOString()
      // The word has a thousand characters before and after it, so a search through the beginning
      // or the end of a note alone would miss it.
      const told = n === 0 ? `${'more '.repeat(200)}встреча${' more'.repeat(200)}` : 'Nothing new.'
      const text = `---\nagent: Ana\ncreatedAt: ${day}\n---\n\n## Task\n\nDay ${n}\n\n## Summary\n\n${told}`
      home.write(`DuvevOV/memory/vault/day-${n}.md`, text)
    }
    const app = await start({ home, fromSources: true })
    const main = await app.window()
    const rows = main.page.locator('[data-tvk-control^="app.selected."]')
    await main.show('memory')
    // Part of the word with a capital letter: the search must ignore case beyond the Latin
    // alphabet too.
    await main.type('app.search-notes', 'Встреч')
    await expect.poll(() => rows.allTextContents()).toEqual([expect.stringContaining('Day 0')])

    await main.type('app.search-notes', '')
    // Notes come in steps of 200. After one step further 400 of the 450 are listed, and Day 0 is
    // still not among them.
    await expect.poll(() => rows.count()).toBe(200)
    await main.invoke('app.older-notes')
    await expect.poll(() => rows.count()).toBe(400)

    await main.show('events')
    const context = { workspaceId: 'ws-default', sessionId: 'talk', approved: false, triggeringMessage: '' }
    // The chief reaches the same note by its word, without any list being opened that far.
    await app.call('capabilities', 'dispatchDescriptor', 'memory.read', { note: 'встреча' }, context)
    await main.page.getByRole('dialog').getByText('Day 0').first().waitFor()
  },
)
