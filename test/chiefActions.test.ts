/*
 * Asks for actions in the way a turn of the chief does, with no model involved, and checks the
 * outcome, the database and the window. `act` either carries an action out or returns a proposal
 * with a token, and `approve` then uses up that token. Both need the window, so `quickWindow`
 * comes first to make sure that the player is there and skips its pauses.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect } from 'vitest'
import type { DispatchOutcome } from '../src/main/chief/capabilities/index.ts'
import type { App } from './app.ts'
import { context } from './chief.ts'
import { storyWith } from './story.ts'

const story = storyWith(() => ({ fromSources: true }))

/** The main window, in which actions are played without pauses. */
async function quickWindow(app: App) {
  const main = await app.window()
  await main.page.waitForFunction(() => window.__tvkPlayer)
  await main.page.evaluate(() => window.__tvkPlayer.setReducedMotion(true))
  return main
}

/** Asks for an action, as a turn of the chief does. */
const act = (app: App, id: string, params: object = {}) =>
  app.call('capabilities', 'dispatchDescriptor', id, params, context) as Promise<DispatchOutcome>

const approve = (app: App, token: string) =>
  app.call('capabilities', 'executeApprovedDescriptor', token) as Promise<DispatchOutcome>

/**
 * A directory is listed in no promised order; the number in front of each name sorts the pictures
 * by step.
 */
const pictures = (outcome: DispatchOutcome) =>
  readdirSync((outcome as { result: { captureDir: string } }).result.captureDir).toSorted()

/**
 * `taken('memory.write', 'saved')` gives `00-memory.write_start.png`, `01-memory.write_saved.png`
 * and `02-memory.write_end.png`. The single `0` in front keeps the names in order for up to ten
 * pictures.
 */
const taken = (id: string, ...labels: string[]) =>
  ['start', ...labels, 'end'].map((label, number) => `0${number}-${id}_${label}.png`)

story(
  'the chief creates a project, a client and a note on screen, with a picture of each step',
  async ({ app }) => {
    await quickWindow(app)
    // Holds a tag, an entity and, because of the backslash, a literal `${name}`. All of it must be
    // stored as written, neither rendered as markup nor filled in.
    const name = `<b onclick="alert(1)">&amp; \${name}</b>`
    const project = await act(app, 'project.create', { name })
    const client = await act(app, 'client.create', { name: 'Orrin & Vale' })
    const note = await act(app, 'memory.write', { text: name })
    const created = [project, client, note]
    expect(created).toMatchObject(created.map(() => ({ status: 'done' })))
    expect(app.home.query('SELECT name FROM projects')).toEqual([{ name }])
    expect(app.home.query('SELECT name FROM clients')).toEqual([{ name: 'Orrin & Vale' }])

    const [file = ''] = app.home.listing('DuvevOV/memory/vault')
    expect(readFileSync(app.home.inside(`DuvevOV/memory/vault/${file}`), 'utf8')).toContain(name)
    expect(created.map(pictures)).toEqual([
      taken('project.create', 'switcher-open', 'form', 'name-filled', 'created'),
      taken('client.create', 'switcher-open', 'form', 'name-filled', 'created'),
      taken('memory.write', 'memory', 'composer', 'written', 'saved'),
    ])
  },
)

story('a deletion waits for the user, who also presses the last button', async ({ app }) => {
  const main = await quickWindow(app)
  await act(app, 'project.create', { name: 'Lamps' })
  const proposal = await act(app, 'project.delete', { project: 'lamps' })
  if (proposal.status !== 'proposal') throw new Error(JSON.stringify(proposal))

  // Both approvals carry the same token at the same time. The first takes it, so the second finds
  // nothing left to approve, and the action can't run twice.
  const [first, second] = await Promise.all([approve(app, proposal.token), approve(app, proposal.token)])
  expect(second).toMatchObject({
    status: 'error',
    message: 'This proposal has expired or was already resolved. Ask again to recreate it.',
  })
  expect(first).toMatchObject({
    status: 'done',
    message: expect.stringContaining('the step that only you can complete'),
  })
  // An approved deletion is `done` while the row still has `archived` 0; it becomes 1 only after
  // the user's click below.
  const stored = () => app.home.query("SELECT archived FROM projects WHERE name = 'Lamps'")
  expect(stored()).toEqual([{ archived: 0 }])
  const { params } = proposal
  const bin = `projectSwitcher.delete.${params.project}`
  // The mark on the button must outlast the action, so it is looked for a second after that has
  // ended.
  await main.page.waitForTimeout(1000)
  expect(await main.control(bin).evaluate(element => getComputedStyle(element).boxShadow)).not.toBe('none')
  await main.click(bin)
  await expect.poll(stored).toEqual([{ archived: 1 }])
})

story('what a refused action leaves open stands in the way of no other', async ({ app }) => {
  const main = await quickWindow(app)
  const hire = (name: string) => act(app, 'agent.create', { name, role: 'Clerk', department: 'Finance' })
  // A name of blanks is refused in the middle of the action, and the next one starts from whatever
  // that leaves on screen.
  expect(await hire('  ')).toMatchObject({ status: 'failed' })
  expect(await hire('Mira')).toMatchObject({ status: 'done' })
  // Waits until the settings have closed and the chat is in sight again.
  await main.control('settings.close').waitFor({ state: 'detached' })

  await act(app, 'project.create', { name: 'Shades' })
  await act(app, 'agents.view')
  const proposal = await act(app, 'project.delete', { project: 'Shades' })
  if (proposal.status !== 'proposal') throw new Error(JSON.stringify(proposal))
  await approve(app, proposal.token)
  // This is a real click, so it fails if something still covers the button.
  await main.click(`projectSwitcher.delete.${proposal.params.project}`)
})

story('what a control refuses, or a window that goes away, is not reported as done', async ({ start }) => {
  const app = await start({ fromSources: true })
  const main = await quickWindow(app)
  expect(await act(app, 'project.create', { name: '   ' })).toMatchObject({
    status: 'failed',
    message: "'project.create' stopped at 'projectSwitcher.add' on screen — treating as NOT done.",
    evidence: expect.stringContaining('Enter a name first.'),
  })

  // Switches off the control that the action will wait for.
  await main.page.evaluate(() => {
    // The setting is changed in storage, and the reload makes the page read it. The player is new
    // after that, so `quickWindow` runs again.
    localStorage.setItem('tavik:wandEnabled', 'false')
    location.reload()
  })
  const { page } = await quickWindow(app)
  const wand = 'app.optimize-prompt-with-ai-magic-wand'
  // Not awaited yet: the action waits for a control that won't come, and the half second lets it
  // start waiting before the window closes.
  const waiting = act(app, wand)
  await page.waitForTimeout(500)
  await page.close()
  expect(await waiting).toMatchObject({
    status: 'failed',
    message: `'${wand}' did not complete on screen — treating as NOT done.`,
    evidence: `The main window was closed during '${wand}'.`,
  })
})

story(
  'behind the sign-in nothing is done, and the action ends with the name of its control',
  async ({ start }) => {
    const app = await start({ fromSources: true, signedOut: true })
    // The sign-in must be on screen first, or the action could run before there is anything in its
    // way.
    await (await quickWindow(app)).waitForControl('authRing.username')
    expect(await act(app, 'dashboard.view')).toMatchObject({
      status: 'failed',
      message: "'dashboard.view' stopped at 'app.play-click-3.dashboard' on screen — treating as NOT done.",
    })
  },
)
