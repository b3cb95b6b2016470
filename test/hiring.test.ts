/*
 * Hires and edits agents through the settings and compares the page with what is stored in the
 * database and on disk. One story uses a hand-made agent as the measure for one made by the chief.
 * The others cover a file edited in two places, photos that must be stored small, and a model's
 * text that replaces the user's. Database rows and files are read directly, so a check doesn't
 * depend on what the page claims.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { expect } from 'vitest'
import type { App } from './app.ts'
import { context } from './chief.ts'
import { hire } from './hire.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const { ollama, addresses } = await startVendors()
const story = storyWith(() => ({ fromSources: true, addresses }))

async function hireByHand(app: App, name: string) {
  const main = await app.window()
  await main.invoke('app.openSettings')
  await main.click('settings.tab.agents')
  // The second click hits the page behind the wizard, which must not be closed by it.
  await main.control('settings.agents.newAgent').dblclick()
  await main.type('wizard.agent.name', name)
  await main.click('wizard.agent.next')
  await main.type('wizard.agent.jobTitle', 'Data Clerk')
  await main.control('wizard.agent.department').selectOption('finance')
  // One step is already behind and the fields of the second are filled, so four more clicks, for
  // steps 2 to 5, lead to the last.
  for (let step = 2; step < 6; step++) await main.click('wizard.agent.next')
  await main.click('wizard.agent.save')
  // The wizard's button disappears once the agent is saved. Callers read the database right after
  // this, so they rely on the wait.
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
  // Compares whole rows, so a column that only one of the two ways fills is noticed. Just id, meta
  // and name may differ. “Finance”, as given to the chief, must be stored like the option
  // “finance” chosen by hand.
  expect(stored(app, 'Juno')).toEqual([{ ...byHand, ...own }])
  expect(JSON.parse(String(byHand?.app_permissions))).toHaveLength(24)
})

story('of two edits of one file, on disk and in the editor, neither is lost', async ({ app }) => {
  const main = await hireByHand(app, 'Otto')
  const id = stored(app, 'Otto')[0]?.id
  const file = app.home.inside(`DuvevOV/workspace/agents/${id}/Soul.md`)
  const shown = () => main.read('settings.agent-file-content')
  await main.click(`settings.files.${id}`)
  // The file must be open in the editor before it changes on disk. Otherwise the editor might load
  // the changed text, and there would be no conflict.
  await expect.poll(shown).toContain('# Soul — Otto')

  writeFileSync(file, 'From the notes vault.')
  await main.type('settings.agent-file-content', 'From the editor.')
  await main.click('settings.save-3')
  await main.page.getByText('This file changed on disk since you opened it').waitFor()
  // The refused save leaves both sides as they were: the file has the text from the vault, the
  // editor its own.
  expect(readFileSync(file, 'utf8')).toBe('From the notes vault.')
  expect(await shown()).toBe('From the editor.')

  // The text isn't lost either when the page is loaded again.
  await main.page.reload()
  await signIn(main)
  await main.invoke('app.openSettings')
  await main.click('settings.tab.agents')
  await main.click(`settings.files.${id}`)
  // After the reload the editor starts from the file, and the unsaved text stands apart from it.
  // The next save is therefore based on what is on disk and goes through.
  await expect.poll(shown).toBe('From the notes vault.')
  expect(await main.read('settings.agent-file-set-aside')).toBe('From the editor.')
  await main.type('settings.agent-file-content', 'From both.')
  await main.click('settings.save-3')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('From both.')
})

/** A picture of noise, which can't be compressed. */
const photo = (main: AppWindow) =>
  main.page.evaluate(() => {
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = 900
    const context = canvas.getContext('2d') as CanvasRenderingContext2D
    const image = context.createImageData(900, 900)
    // Each pixel has four bytes, the last of which is its opacity and stays at 255. The other
    // three are random: 900 × 900 × 3 gives 2,430,000 bytes, or 3,240,000 characters in base64,
    // which is above the 3,000,000 expected below.
    for (let at = 0; at < image.data.length; at++) image.data[at] = at % 4 === 3 ? 255 : Math.random() * 256
    context.putImageData(image, 0, 0)
    return canvas.toDataURL('image/png')
  })

story('a large photo is stored small, and one from before is made so', async ({ app }) => {
  const main = await app.window()
  const address = await photo(main)
  const size = (name: string) => String(stored(app, name)[0]?.profile_data).length
  const profile = { tone: 'dry', outputFormat: 'prose', workStyle: '', avatarUrl: address }
  const pell = { workspaceId: 'ws-default', name: 'Pell', icon: '📮', color: '#22c55e', profile }
  // Creating the agent by a direct call goes past the wizard, so the photo is stored at its full
  // size.
  await app.call('agents', 'createAgent', { ...pell, appPermissions: [], systemPrompt: '' })
  expect(size('Pell')).toBeGreaterThan(3_000_000)
  await main.page.reload()
  await signIn(main)
  // The photo shrinks some time after signing in, hence the poll.
  await expect.poll(() => size('Pell')).toBeLessThan(100_000)

  // Puts a file into the home folder and prepares the answer of the file dialog. It has to be
  // called before the click that opens the dialog.
  const choose = (name: string, content: string | Buffer) => {
    writeFileSync(app.home.inside(name), content)
    app.person.answer('dialog.showOpenDialog', { canceled: false, filePaths: [app.home.inside(name)] })
  }
  await main.control('app.spawn').dblclick()
  await main.click(`settings.edit.${stored(app, 'Pell')[0]?.id}`)
  // With the old picture removed, the return of this control further down shows that a new one was
  // accepted.
  await main.click('settings.remove')
  choose('letter.png', 'Dear Pell')
  await main.click('settings.upload-image')
  await main.page.getByText('This file can’t be shown as a picture.').waitFor()
  // A data URL has its base64 content after the comma. Decoded, it is the same large picture, now
  // as a file.
  choose('photo.png', Buffer.from(address.split(',')[1] as string, 'base64'))
  await main.click('settings.upload-image')
  await main.control('settings.remove').waitFor()
  for (let step = 1; step < 6; step++) await main.click('wizard.agent.next')
  await main.click('wizard.agent.save')
  await main.control('wizard.agent.save').waitFor({ state: 'detached' })
  expect(stored(app, 'Pell')[0]?.profile_data).toContain('data:image/webp')
  expect(size('Pell')).toBeLessThan(100_000)
})

story('what a model has written in place of the user’s words can be taken back', async ({ app }) => {
  await hire(await app.window(), { Ada: 'supervised' })
  const main = await app.window()
  await main.click('app.openSettings')
  await main.click('settings.tab.agents')
  await main.waitForControl('settings.agents.newAgent')
  await main.click(`settings.edit.${stored(app, 'Ada')[0]?.id}`)
  await main.click('wizard.agent.next')
  const field = 'settings.describe-what-this-agent-does'
  await main.type(field, 'My own words')

  const written = Promise.withResolvers<void>()
  // The answer is held back until the promise resolves, which leaves time to move on to another
  // field while the model is writing.
  ollama.next({ text: 'A poor answer', until: written.promise })
  await main.page.getByRole('button', { name: 'Enhance' }).click()
  // If the user has gone on to another field, the focus stays there.
  await main.type('wizard.agent.jobTitle', 'Cle')
  written.resolve()
  await expect.poll(() => main.read(field)).toBe('A poor answer')
  // Typed at the keyboard without choosing a field. “Cle” becomes “Clerk” only if both the focus
  // and the caret have stayed where they were.
  await main.page.keyboard.type('rk')
  expect(await main.read('wizard.agent.jobTitle')).toBe('Clerk')
  // The first undo is pressed in the job title, where the last typing was. The second, with the
  // description focused, has to bring back the user's words there.
  await main.page.keyboard.press('Control+z')
  await main.control(field).focus()
  await main.page.keyboard.press('Control+z')
  expect(await main.read(field)).toBe('My own words')
})
