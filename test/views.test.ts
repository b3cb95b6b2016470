/*
 * Runs the app against fake vendors and checks what its views show and keep: notes, half-written
 * drafts, and what a finished task leaves behind. Most stories get a running app; the one about a
 * restart starts it twice on the same home. Steps go through the window's controls by their ids,
 * and `expect.poll` waits where the app may need time to catch up.
 */
import { expect } from 'vitest'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'

/**
 * All stories here share these vendors, so a reply set with `always` stays in place for the
 * stories after it.
 */
const vendors = await startVendors()
const story = storyWith(() => ({ addresses: vendors.addresses }))

story('a note is written, found, read and deleted', async ({ app }) => {
  const main = await app.window()
  const view = main.page.locator('[data-tvk-read-surface="secondary"]')
  await main.show('memory')
  for (const [title, text] of [
    ['Lamps', 'Warm **white**'],
    ['', 'Call the bank'],
  ] as const) {
    await main.invoke('app.new-note')
    await main.invoke('app.note-title', title)
    await main.invoke('app.note-body', text)
    await main.invoke('app.note-save')
  }
  // Takes the ids of the listed notes from their controls: `app.selected.x` gives `x`, and a
  // control with another id gives an empty list, which `flatMap` drops.
  const notes = async () =>
    (await main.controls()).flatMap(({ id }) => /^app\.selected\.(.+)$/.exec(id)?.[1] ?? [])
  await expect.poll(notes).toHaveLength(2)

  await main.type('app.search-notes', 'lamps')
  await expect.poll(notes).toHaveLength(1)
  const [lamps = ''] = await notes()
  await view.getByRole('button', { name: 'Lamps' }).waitFor()

  await main.click(`app.selected.${lamps}`)
  // An exact match needs an element that holds just this word, so it fails if the asterisks are
  // shown instead of bold text.
  await view.getByRole('dialog').getByText('white', { exact: true }).waitFor()
  await main.click('app.delete')
  // The first click may only ask. The note must still be listed until the deletion is confirmed.
  expect(await notes()).toEqual([lamps])
  await main.click('app.delete.confirm')
  await view.getByText('No note matches “lamps”.').waitFor()
  // The note without a title has a file named after its body. As the list must have exactly one
  // entry, this also shows that the file of the deleted note is gone.
  expect(app.home.listing('DuvevOV/memory/vault')).toEqual([expect.stringContaining('call-the-bank')])
})

story(
  'what is half written outlives a look elsewhere, and the chief takes nothing of it',
  async ({ app }) => {
    const request = 'app.dispatch-a-task-to-your-agents-shi'
    const main = await app.window()
    await main.show('memory')
    await main.click('app.new-note')
    await main.type('app.note-title', 'Half a note')
    await main.show('telemetry')
    await main.type(request, 'Half a task')

    await main.show('memory')
    // The chief acts through `invoke` while the user's own form is still half filled in. Its note
    // has to be saved without touching that draft.
    await main.invoke('app.new-note')
    await main.invoke('app.note-body', 'The chief’s own')
    await main.invoke('app.note-save')
    await expect.poll(() => main.read('app.note-title')).toBe('Half a note')
    // The user has typed only a title, so any text here would have come from the chief's note.
    expect(await main.read('app.note-body')).toBe('')
    await main.page.getByRole('button', { name: 'The chief’s own' }).waitFor()
    await main.show('telemetry')
    expect(await main.read(request)).toBe('Half a task')
  },
)

story('what is half written is there again at the next start', async ({ home, start }) => {
  const request = 'app.dispatch-a-task-to-your-agents-shi'
  const first = await start({ home })
  const before = await first.window()
  await before.type(request, 'Half a task')
  await before.page.getByRole('combobox', { name: 'Output type' }).click()
  await before.page.getByRole('option', { name: 'Image' }).click()
  await before.show('memory')
  await before.click('app.new-note')
  await before.type('app.note-body', 'Half a note')
  await before.type('chief.input', 'Half a message')
  // Drafts lie in the page's local storage, under a name and the path of the home. A missing entry
  // reads as null, so polling goes on until it has been written.
  const stored = (name: string) =>
    before.page.evaluate(
      place => JSON.parse(localStorage.getItem(place) ?? 'null'),
      `tavik:begun:${name}:${home.inside('DuvevOV')}`,
    )
  // Versions before the last one show nothing if this isn't a text.
  await expect.poll(() => stored('request')).toBe('Half a task')
  await expect.poll(() => stored('choices')).toMatchObject({ outputType: 'image' })
  await expect.poll(() => stored('note')).toMatchObject({ body: 'Half a note' })
  // Quitting has to come after the polls above, as a draft that isn't stored yet could be lost.
  await first.quit()

  const main = await (await start({ home })).window()
  await expect.poll(() => main.read(request)).toBe('Half a task')
  await expect.poll(() => main.read('app.output-type')).toMatchObject({ value: 'image' })
  await main.show('memory')
  await expect.poll(() => main.read('app.note-body')).toBe('Half a note')
  await expect.poll(() => main.read('chief.input')).toBe('Half a message')
  // Typing goes in at the caret, so this also checks that focus puts it behind the restored text
  // and not in front of it.
  await main.control('chief.input').focus()
  await main.page.keyboard.type(' to Eve')
  expect(await main.read('chief.input')).toBe('Half a message to Eve')
  // Cancelling the question keeps the note, too.
  await main.click('app.note-cancel')
  await main.click('app.note-discard.cancel')
  expect(await main.read('app.note-body')).toBe('Half a note')
  await main.click('app.note-cancel')
  await main.click('app.note-discard.confirm')
  await main.control('app.note-body').waitFor({ state: 'detached' })
  // With the form gone, focus must be on the button for a new note. If it had been lost, the
  // page's body would be active, with far more text than this.
  expect(await main.page.evaluate(() => document.activeElement?.textContent)).toBe('New note')
})

story('what a task leaves is opened from the workspace, and its events lead to it', async ({ app }) => {
  // The tags are there to show that a model's answer is displayed as text. If it were rendered as
  // HTML, they would vanish and the search for the full sentence below would fail.
  vendors.ollama.always('The <b>otters</b> sleep.')
  const main = await app.window()
  // Sets up the task through the page's own interface instead of the forms. The order matters: the
  // dispatch needs the ids of the provider, the agent and the task.
  await main.page.evaluate(async () => {
    const { agents, ai, providers, tasks } = window.tavik
    const provider = { vendor: 'ollama', name: 'Ollama', type: 'local', defaultModel: '' } as const
    const { id: providerId } = await providers.add({ ...provider, enabled: true })
    const workspaceId = 'ws-default'
    const { agent } = await agents.create({ workspaceId, name: 'Ana', icon: '', color: '#fff' })
    const text = 'Watch the otters'
    const task = await tasks.create({
      workspaceId,
      text,
      agentId: agent.id,
      agentName: 'Ana',
      agentColor: '#fff',
    })
    await ai.dispatch(task.id, agent.id, text, providerId, '')
  })

  await main.show('workspace')
  await main.page.getByRole('button', { name: 'Watch the otters' }).click()
  await main.page.getByText('The <b>otters</b> sleep.').waitFor()
  await main.click('artifact.close')

  await main.show('events')
  await main.page.getByRole('button', { name: 'Task done' }).click()
  await main.click('taskDetail.preview-artifact')
  await main.waitForControl('artifact.copy')
  // The details were opened first and the preview from within them, so Escape is pressed twice
  // before going on with the list.
  await main.page.keyboard.press('Escape')
  await main.page.keyboard.press('Escape')

  await main.click('app.events-clear')
  await main.click('app.events-clear.confirm')
  await main.page.getByText('what happens is listed here').waitFor()
  // The view could look empty while the rows remain, so the database is asked as well.
  expect(app.home.query('SELECT count(*) AS events FROM app_events')).toEqual([{ events: 0 }])
})
