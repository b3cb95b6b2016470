import { readFileSync } from 'node:fs'
import { expect } from 'vitest'
import type { DispatchOutcome } from '../src/main/chief/capabilities/index.ts'
import type { App } from './app.ts'
import { context } from './chief.ts'
import { storyWith } from './story.ts'

const story = storyWith(() => ({ fromSources: true }))

const act = (app: App, id: string, params: object = {}) =>
  app.call('capabilities', 'dispatchDescriptor', id, params, context) as Promise<DispatchOutcome>

story(
  'who goes on writing while the chief acts loses no letter, and adds none to what it fills in',
  async ({ app }) => {
    const main = await app.window()
    const { keyboard } = main.page
    const outcomes: string[] = []
    async function actAll() {
      for (const [id, params] of [
        ['project.create', { name: 'Spring catalogue' }],
        ['agent.create', { name: 'Tove', role: 'Bookkeeper' }],
        ['client.create', { name: 'Orrin & Vale' }],
        ['memory.write', { title: 'Shades', text: 'Linen only.\nNo silk.' }],
      ] as const) {
        outcomes.push((await act(app, id, params)).status)
      }
    }

    await main.click('chief.input')
    let isOver = false
    const acting = actAll().finally(() => {
      isOver = true
    })
    let message = ''
    while (!isOver) {
      const more = `${message.length} lamp shades, and twenty more by the end of the year. `
      await keyboard.type(more, { delay: 20 })
      message += more
    }
    await acting

    expect(outcomes).toEqual(['done', 'done', 'done', 'done'])
    expect(await main.read('chief.input')).toBe(message)
    const names = (table: string) => app.home.query(`SELECT name FROM ${table}`).map(row => row.name)
    expect(names('projects')).toEqual(['Spring catalogue'])
    expect(names('clients')).toEqual(['Orrin & Vale'])
    expect(names('agents')).toContain('Tove')
    const [note = ''] = app.home.listing('DuvevOV/memory/vault')
    expect(readFileSync(app.home.inside(`DuvevOV/memory/vault/${note}`), 'utf8')).toContain(
      'Shades\n\nLinen only.\nNo silk.',
    )
  },
)

story('the chief writes no note over the one that the user is writing', async ({ app }) => {
  const main = await app.window()
  await main.show('memory')
  await main.click('app.new-note')
  await main.page.keyboard.type('The printer needs')
  const outcome = await act(app, 'memory.write', { title: 'Shades', text: 'Linen only.' })
  expect(outcome).toMatchObject({
    status: 'failed',
    evidence: expect.stringContaining('The user is writing a note there.'),
  })
  await main.page.keyboard.type(' toner.')
  expect(await main.read('app.note-title')).toBe('')
  expect(await main.read('app.note-body')).toBe('The printer needs toner.')
})

story('what the chief leaves open takes no click away from the field behind it', async ({ start }) => {
  const app = await start({ fromSources: true })
  const main = await app.window()
  const has = (id: string) => main.page.evaluate(name => window.__tvkControls.has(name), id)
  await act(app, 'client.create', { name: 'Orrin & Vale' })
  expect(await has('projectSwitcher.new-client')).toBe(false)

  const box = await main.control('chief.input').boundingBox()
  if (!box) throw new Error('The message field is not shown.')
  for (const [id, shown, text] of [
    ['projects.view', 'projectSwitcher.new-client', 'Who is '],
    ['agents.view', 'settings.tab.agents', 'that?'],
  ] as const) {
    expect(await act(app, id)).toMatchObject({ status: 'done' })
    expect(await has(shown)).toBe(true)
    await main.page.mouse.click(box.x + 20, box.y + 20)
    await main.page.keyboard.type(text)
    await expect.poll(() => has(shown)).toBe(false)
  }
  expect(await main.read('chief.input')).toBe('Who is that?')
})
