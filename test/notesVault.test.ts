/*
 * Drives the running application through the exchange of agents' files with a folder of notes.
 * `connect` picks the vault in the settings and waits for a first pass, so the stories can rely on
 * each agent's folder being there. They then change the text on one side or on both, start another
 * pass, and look at the prompts, the files and the messages that come of it. The last story kills
 * the process during a pass and begins again on the same home.
 */
import { closeSync, globSync, mkdirSync, openSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect } from 'vitest'
import { type App, runToEnd } from './app.ts'
import { hire } from './hire.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses, ollama } = vendors
const story = storyWith(() => ({ addresses }))

/** Chooses a folder in the home folder as the vault, and answers its path. */
async function connect(app: App, main: AppWindow): Promise<string> {
  const vault = app.home.inside('Notes')
  // Obsidian keeps its settings in a folder of this name, so the directory looks like a real
  // vault.
  mkdirSync(join(vault, '.obsidian'), { recursive: true })
  // The answer has to be ready before the click on vault-pick, which opens the dialog.
  app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: [vault] })
  await main.click('app.openSettings')
  await main.click('settings.memory')
  await main.click('settings.vault-pick')
  // The callers read and write below `DuvevOV` right after this, and the files are there once a
  // pass has ended.
  await main.page.getByText('Last sync').waitFor()
  return vault
}

story('who an agent is can be written in one’s own notes', async ({ app }) => {
  await hire(await app.window(), { Ada: 'supervised' })
  const main = await app.window()
  const vault = await connect(app, main)
  const soul = join(vault, 'DuvevOV/Ada/Soul.md')
  ollama.always('Aye.')
  const prompt = async () => {
    // Emptied in place, so that a prompt from an earlier try can't satisfy the check.
    ollama.asked.length = 0
    await main.page.evaluate(async () => {
      const { agents, ai, tasks } = window.tavik
      const [ada] = await agents.list('ws-default')
      const names = { workspaceId: 'ws-default', agentId: ada?.id ?? '', agentName: 'Ada', agentColor: '' }
      const { id } = await tasks.create({ ...names, text: 'Greet' })
      await ai.dispatch(id, ada?.id ?? '', 'Greet', '', '')
    })
    return JSON.stringify(ollama.asked.map(({ body }) => body))
  }

  writeFileSync(soul, 'Speak like a sailor.')
  await main.page.evaluate(() => window.tavik.window.minimize())
  // A second start shows the window of the running application, which then reads the vault again.
  await runToEnd({ home: app.home })
  // Nothing tells when the vault has been read, so each try dispatches a new task and looks at its
  // prompt.
  await expect.poll(prompt).toContain('Speak like a sailor.')

  // Both sides change before the next pass: the note says pirate, the agent's own file says poet.
  // The note wins, and the other text is kept in a conflict file beside it.
  writeFileSync(soul, 'Speak like a pirate.')
  await main.page.evaluate(async () => {
    const { agentFiles, agents } = window.tavik
    const [ada] = await agents.list('ws-default')
    await agentFiles.adminWrite(ada?.id ?? '', 'Soul.md', 'Speak like a poet.')
  })
  await main.click('settings.vault-sync-now')
  await main.page.getByText('Ada/Soul.md was edited in both places').waitFor()
  expect(await prompt()).toContain('Speak like a pirate.')
  // If no file matches, the empty path makes the reading below throw.
  const [kept = ''] = globSync(join(vault, 'DuvevOV/Ada/Soul.conflict-*.md'))
  expect(readFileSync(kept, 'utf8')).toBe('Speak like a poet.')
  await main.click('settings.vault-conflict-acknowledge')
  await main.page.getByText('NEEDS YOUR ATTENTION').waitFor({ state: 'detached' })
})

story('as if on Windows, a note that another program holds open is told as that', async ({ start }) => {
  const heldFiles = new URL('heldFiles.ts', import.meta.url).href
  const app = await start({ platform: 'win32', env: { NODE_OPTIONS: `--import ${heldFiles}` } })
  const main = await app.window()
  const write = (text: string) =>
    main.page.evaluate(async soul => {
      const { agentFiles, agents } = window.tavik
      const [ada] = await agents.list('ws-default')
      const names = { workspaceId: 'ws-default', name: 'Ada', icon: '', color: '' }
      // The first call creates Ada and the second finds her, so both write to the same agent.
      const { id } = ada ?? (await agents.create(names)).agent
      await agentFiles.adminWrite(id, 'Soul.md', soul)
    }, text)
  await write('Speak like a poet.')
  // `connect` is awaited inside the argument, so the note exists before it is opened. The
  // descriptor stays open during the pass that follows.
  const note = openSync(join(await connect(app, main), 'DuvevOV/Ada/Soul.md'), 'r')
  await write('Speak like a pirate.')
  await main.click('settings.vault-sync-now')
  await main.page.getByText('Another program has this file open.').waitFor()
  closeSync(note)
})

story(
  'killed in the middle of a pass, every file is whole, and the next pass ends it',
  async ({ home, start }) => {
    const app = await start({ home })
    const names = Array.from({ length: 15 }, (_, n) => `Agent ${n}`)
    const main = await app.window()
    await main.page.evaluate(async all => {
      const { agents } = window.tavik
      for (const name of all) await agents.create({ workspaceId: 'ws-default', name, icon: '', color: '' })
    }, names)
    const vault = await connect(app, main)
    // Collects both sides, the vault and the workspace, as they are on disk at the moment of the
    // call.
    const texts = () =>
      [join(vault, 'DuvevOV/*/*.md'), home.inside('DuvevOV/workspace/agents/*/*.md')]
        .flatMap(pattern => globSync(pattern))
        .filter(path => /(Soul|Learn)\.md$/.test(path))
        .map(path => readFileSync(path, 'utf8'))
    // About 100,000 characters between two lines that can be recognised. A file cut short has the
    // first line but not the last.
    const long = (name: string) => `First line, ${name}\n${'more\n'.repeat(20_000)}Last line`
    for (const path of globSync(home.inside('DuvevOV/workspace/agents/*/Learn.md')))
      writeFileSync(path, long('own'))
    // The agents' own `Learn.md` and the vault's `Soul.md` are changed, so the pass has to carry
    // 15 files in each direction.
    for (const name of names) writeFileSync(join(vault, 'DuvevOV', name, 'Soul.md'), long('theirs'))

    // Not awaited, because the kill has to come while it runs. The call then fails with its page,
    // and an uncaught rejection would fail the test.
    void main.page.evaluate(() => window.tavik.vault.sync()).catch(() => {})
    const middle = join(vault, 'DuvevOV/Agent 7/Learn.md')
    // Agent 7 is the eighth of 15, so its new text shows that the pass is under way.
    while (!readFileSync(middle, 'utf8').startsWith('First line')) await sleep(2)
    await app.kill()
    // A file that the pass hasn't reached still has its old text, and counts as whole, too.
    const isWhole = (text: string) => !text.startsWith('First line') || text.endsWith('Last line')
    expect(texts().every(isWhole)).toBe(true)

    const again = await (await start({ home })).window()
    await again.page.evaluate(() => window.tavik.vault.sync())
    // Two files for each agent on two sides: 15 × 4 = 60 long texts.
    expect(texts().filter(text => text.startsWith('First line'))).toHaveLength(names.length * 4)
    expect(await again.page.evaluate(() => window.tavik.vault.listConflicts())).toEqual([])
  },
)
