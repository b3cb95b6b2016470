/*
 * Takes one client and its two projects through the title bar, and compares what is shown with the
 * rows in the database. The steps build on each other: the project made last has to be the chosen
 * one again after it was renamed, deleted, restored, and the application killed. `home` outlives
 * the kill, so a second application can start on the same data.
 */
import { expect } from 'vitest'
import { story } from './story.ts'

story(
  'clients and projects are made, chosen, deleted and brought back in the title bar',
  async ({ home, start }) => {
    const app = await start({ home })
    const main = await app.window()
    const press = (id: string) => main.click(`projectSwitcher.${id}`)
    const type = (id: string, text: string) => main.type(`projectSwitcher.${id}`, text)
    const label = async () => (await main.read('projectSwitcher.toggle-open')) as { text: string }
    const stored = (table: string) =>
      Object.fromEntries(
        home.query(`SELECT name, archived FROM ${table}`).map(row => [row.name, row.archived]),
      )

    await press('toggle-open')
    await press('new-client')
    await type('client-name', 'Orrin & Vale')
    await press('add-3')
    // Each round needs the switcher open, and opens it again at its end. The renaming below relies
    // on that too.
    for (const name of ['Catalogue', 'Lamps']) {
      await press('new-project')
      await type('project-name-2', name)
      await main.page.keyboard.press('Enter')
      await expect.poll(label).toMatchObject({ text: `Orrin & Vale → ${name}` })
      await press('toggle-open')
    }
    // The controls below carry the ids of the rows in their names, so these are read from the
    // database.
    const [client] = home.query('SELECT id FROM clients')
    const [lamps] = home.query("SELECT id FROM projects WHERE name = 'Lamps'")

    await press(`edit.${lamps?.id}`)
    await type(`rename.${lamps?.id}`, 'Reading lamps')
    await press(`rename-save.${lamps?.id}`)
    await press(`delete-client.${client?.id}`)
    // One click on the client takes its two projects along, which makes three.
    await main.page.getByText('Deleted (3)').waitFor()
    expect({ ...stored('clients'), ...stored('projects') }).toEqual({
      'Orrin & Vale': 1,
      Catalogue: 1,
      'Reading lamps': 1,
    })

    await press('show-archived')
    await press(`restore-client.${client?.id}`)
    await main.waitForControl(`projectSwitcher.select.${lamps?.id}`)
    expect(stored('projects')).toEqual({ Catalogue: 0, 'Reading lamps': 0 })
    await app.kill()

    const again = await (await start({ home })).window()
    expect(await again.read('projectSwitcher.toggle-open')).toMatchObject({
      text: 'Orrin & Vale → Reading lamps',
    })
    await again.click('projectSwitcher.toggle-open')
    await again.click('projectSwitcher.default-workspace')
    await expect
      .poll(() => again.page.evaluate(() => window.tavik.context.get()))
      .toEqual({ projectId: null })
  },
)
