/*
 * Checks that names, searches and typing work beyond English. For each language a story starts the
 * application in that locale and has Kaelo find skills, give out a task, try to delete an agent
 * and write a note, while the replies of the local model are fixed in advance. Each step has a
 * near miss beside the right choice, so that a loose comparison would be noticed. Two more stories
 * cover an input method and a home folder with a letter outside ASCII.
 */
import { mkdirSync } from 'node:fs'
import { expect } from 'vitest'
import { action, meetKaelo, say, talk } from './chief.ts'
import { hire } from './hire.ts'
import { story } from './story.ts'
import { startVendors } from './vendors/index.ts'

const { ollama, addresses } = await startVendors()

/**
 * The three names in each language differ only in their marks: the voicing marks in Japanese, the
 * vowel signs in Nepali. A comparison that drops such marks would take one agent for another, and
 * would find one for `gone`.
 */
const LANGUAGES = {
  Japanese: {
    locale: 'ja_JP',
    agents: ['だいき', 'たいき'],
    gone: 'だいぎ',
    request: 'ランプの請求書を書いてください',
    skills: ['請求書', '挨拶状'],
    note: '田中さんは緑茶が好きです',
    search: '緑茶',
    question: '緑茶について教えて',
  },
  Nepali: {
    locale: 'ne_NP',
    agents: ['रीमा', 'राम'],
    gone: 'रमा',
    request: 'बत्तीको बीजक लेख',
    skills: ['बीजक', 'चिठी'],
    note: 'सीतालाई हरियो चिया मन पर्छ',
    search: 'चिया',
    question: 'चिया कसलाई मन पर्छ',
  },
} as const

for (const [language, told] of Object.entries(LANGUAGES)) {
  const { locale, agents, gone, request, skills, note, search, question } = told
  story(`in ${language}, everything reaches whom and what was meant`, async ({ home, start }) => {
    for (const name of skills) {
      const text = `---\nname: ${name}\ndescription: ${name}\n---\nGuidance for ${name}`
      home.write(`DuvevOV/config/local-skills/${name}/SKILL.md`, text)
    }
    const app = await start({ home, addresses, env: { LC_ALL: `${locale}.UTF-8` } })
    await hire(await app.window(), Object.fromEntries(agents.map(name => [name, 'autonomous'])))
    const main = await app.window()
    await meetKaelo(main)
    // The second agent is the one that is meant, so a comparison that settles for the first
    // similar name picks the wrong one.
    const [, wanted] = agents
    let answers = 0
    /**
     * Gives Kaelo an order, and waits until its answer has ended. What the model says after that belongs to the next
     * order.
     */
    async function order(text: string, id: string, params: object) {
      // The action has to be lined up before the order is given, as it is the model's next answer.
      ollama.next(action(id, params))
      await say(main, text)
      const told = "SELECT id FROM chief_conversations WHERE content LIKE '%Hello from ollama.%'"
      // Each order ends with the model's standard reply, so the number of these in the database
      // must grow by exactly one per order.
      await expect.poll(() => home.query(told).length, { timeout: 30_000 }).toBe(++answers)
    }

    // The skills have names of the same length, and the task is about this one.
    ollama.next(action('search_skills', { query: skills[0], agent: wanted }))
    await say(main, `${skills[0]}?`)
    await talk(main).getByText(`for "${skills[0]}" in Approvals (triage: track-a)`).waitFor()
    // The agent gets both skills, so that the request alone decides which of them is put into the
    // task's prompt.
    await main.page.evaluate(
      async ([name, ids]) => {
        const { agents, skillsLib } = window.tavik
        const agent = (await agents.list('ws-default')).find(each => each.name === name)
        for (const id of ids) await skillsLib.install(agent?.id ?? '', 'local-folder', id)
      },
      [wanted, skills] as const,
    )

    await order(`${wanted}: ${request}`, 'task.dispatch', { request, agent: wanted })
    const tasks = () => home.query('SELECT agent_name, status FROM tasks')
    await expect.poll(tasks).toEqual([{ agent_name: wanted, status: 'done' }])
    const prompts = ollama.asked.map(({ body }) => JSON.stringify(body?.messages ?? ''))
    const ofTask = prompts.findLast(text => text.includes('Write in the language of the request')) ?? ''
    expect(skills.map(name => ofTask.includes(`Guidance for ${name}`))).toEqual([true, false])
    const ofKaelo = prompts.find(text => text.includes('Local time:')) ?? ''
    // No Devanagari digit may stand before the year, and the year itself is in the digits and the
    // calendar of JavaScript's getFullYear. In the JSON text a line break is a backslash and an n,
    // where the match ends.
    expect(/Local time: (.*?)\\n/.exec(ofKaelo)?.[1]).toMatch(
      new RegExp(`^[^०-९]*${new Date().getFullYear()}`),
    )

    // Nobody has this name, though it is close to both agents. The model must be told so, instead
    // of one of them being deleted.
    await order(gone, 'agent.delete', { agent: gone })
    expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toContain(`No agent named '${gone}' exists`)

    await order(note, 'memory.write', { title: 'A', text: note })
    await main.show('memory')
    await main.type('app.search-notes', search)
    const found = main.page.locator('[data-tvk-control^="app.selected."]')
    await expect.poll(() => found.count()).toBe(1)
    // The question isn't a part of the note, it only shares a word with it, and that word must be
    // in the excerpt.
    const recalled = await main.page.evaluate(text => window.tavik.memoryVault.recall(text), question)
    expect(recalled).toMatchObject([{ relevantExcerpt: expect.stringContaining(search) }])
  })
}

story('Escape drops what an input method offers, and not the field', async ({ home, start }) => {
  const main = await (await start({ home })).window()
  await main.show('workflows')
  await main.click('workflows.toggle-creating')
  await main.click('workflows.workflow-name')
  // The keyboard of Playwright doesn't compose text, so the unfinished input is set through the
  // DevTools protocol.
  const devtools = await main.page.context().newCDPSession(main.page)
  await devtools.send('Input.imeSetComposition', { text: 'てが', selectionStart: 2, selectionEnd: 2 })
  await main.page.keyboard.press('Escape')
  expect(await main.control('workflows.workflow-name').inputValue()).toContain('てが')
  // This commits the text and ends the composition, so the next Escape is meant for the field and
  // closes it.
  await devtools.send('Input.insertText', { text: '手紙' })
  await main.page.keyboard.press('Escape')
  await main.control('workflows.workflow-name').waitFor({ state: 'detached' })
})

story.skipIf(process.platform !== 'linux')(
  'the window takes input in the locale C, whatever the home folder is called',
  async ({ home, start }) => {
    const path = home.inside('jürgen')
    mkdirSync(path)
    // The folders for settings and cache are moved too, so that their paths also contain the
    // letter that isn't in ASCII.
    const env = {
      HOME: path,
      XDG_CONFIG_HOME: `${path}/.config`,
      XDG_CACHE_HOME: `${path}/.cache`,
      LC_ALL: 'C',
    }
    const main = await (await start({ home, env })).window()
    await main.type('chief.input', 'Hallo')
  },
)
