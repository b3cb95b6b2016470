import { existsSync } from 'node:fs'
import { expect } from 'vitest'
import { story } from './story.ts'

story(
  'a second workspace opens at the next start, and the first can then be destroyed',
  async ({ home, start }) => {
    const app = await start({ home })
    const { page } = await app.window()
    const root = home.inside('Second')
    await page.evaluate(async parent => {
      const created = await window.tavik.workspaces.create(parent, 'Second')
      if (created.ok) await window.tavik.workspaces.switch(created.entry.id)
    }, home.path)
    await app.ended
    expect(app.person.notices).toContainEqual(expect.objectContaining({ kind: 'app.relaunch' }))

    const again = await (await start({ home })).window()
    const { activeRoot, workspaces } = await again.page.evaluate(() => window.tavik.workspaces.list())
    expect(activeRoot).toBe(root)
    expect(workspaces.map(({ name }) => name)).toEqual(['Default', 'Second'])

    const outcomes = await again.page.evaluate(
      list => Promise.all(list.map(({ id, name }) => window.tavik.workspaces.destroyFiles(id, name))),
      [...workspaces],
    )
    expect(outcomes).toMatchObject([{ ok: true, deletedRoot: home.inside('DuvevOV') }, { ok: false }])
    expect([home.inside('DuvevOV'), root].map(existsSync)).toEqual([false, true])
  },
)
