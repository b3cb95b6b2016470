/*
 * Checks that work started through the chat is filed under the project that was open when the user
 * asked, not the one open when the answer comes. Requests are sent in Orrin's project and answered
 * by a scripted model while Vale's is shown. A count of finished tasks separates them, so the
 * closing list can name the tasks in order. Work started by hand follows the project on screen
 * instead.
 */
import { expect } from 'vitest'
import { action, button, meetKaelo, say, talk } from './chief.ts'
import { hire } from './hire.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { draw } from './workflow.ts'

const { addresses, ollama } = await startVendors()
/** The user's messages that want, name or agree to what is done. */
const WISHES: Readonly<Record<string, RegExp>> = { want: /^(Yes|Have)/, name: /invoice/ }
const story = storyWith(() => ({ addresses }))

story('what Kaelo starts belongs to the project in which it was asked for', async ({ app }) => {
  const main = await app.window()
  await meetKaelo(main)
  await hire(main, { Mira: 'autonomous' })
  await main.waitForControl('authRing.authenticate')
  await signIn(main)
  const newsletter = await draw(main, 'Newsletter', [
    { name: 'Write the newsletter', agent: 'Mira', outputType: 'Text' },
  ])
  const projects = await main.page.evaluate(async () => {
    const { create } = window.tavik.projects
    const made = [await create({ name: 'Orrin' }), await create({ name: 'Vale' })]
    // Keeps the ids in the order of creation: 0 is Orrin, 1 is Vale, which `lookInto` and the
    // checks rely on.
    return made.flatMap(answer => (answer.ok ? answer.project.id : []))
  })
  const lookInto = async (name: 'Orrin' | 'Vale') => {
    await main.click('projectSwitcher.toggle-open')
    await main.click(`projectSwitcher.select.${projects[name === 'Orrin' ? 0 : 1]}`)
  }
  // Takes the project from the task's own column or, where that is null, from the step data in
  // `meta`. A task with neither would show as `null`.
  const filed = () =>
    app.home
      .query(`SELECT text, name FROM tasks LEFT JOIN projects
           ON projects.id = COALESCE(project_id, meta ->> '$.step.projectId') ORDER BY tasks.rowid`)
      .map(({ text, name }) => `${text}: ${name}`)

  ollama.always('Fine.')
  const give = (request: string) => action('task.dispatch', { request, agent: 'Mira' })
  /** Asks in Orrin's project, and looks into Vale's before Kaelo has an answer. */
  const ask = async (message: string, ...replies: string[]) => {
    await lookInto('Orrin')
    // The first reply is held back until Vale's project is on screen. Resolving earlier would let
    // the work start while Orrin's is still shown, and the story would prove nothing.
    const looked = Promise.withResolvers<void>()
    const [first = '', ...others] = replies
    ollama.next({ text: first, until: looked.promise }, ...others)
    await say(main, message)
    await lookInto('Vale')
    looked.resolve()
  }
  // `number` is the running total of finished tasks, not those of the last request. Waiting for
  // the `now` mark to go keeps the next request from overlapping this one.
  const count = async (number: number) => {
    const done = () => app.home.query("SELECT id FROM tasks WHERE status = 'done'").length
    await expect.poll(done).toBe(number)
    await talk(main).getByText('now', { exact: true }).waitFor({ state: 'detached' })
  }

  await ask('Have Mira list the discounts', give('List the discounts'))
  await count(1)
  await ask('Run the newsletter', action('workflow.runNow', { workflow: 'Newsletter' }))
  await count(2)
  await ask(
    'Switch to Vale and have her count',
    action('project.switch', { project: 'Vale' }),
    give('Count the cups'),
  )
  await count(3)

  await main.show('memory')
  await main.click('app.notes-of-project')
  await ask('Note that lamps are 5 % off', action('memory.write', { text: 'Lamps are 5 % off.' }))
  const notes = () => main.page.evaluate(() => window.tavik.memoryVault.listNotes())
  const note = { title: expect.stringContaining('Lamps are 5'), projectId: projects[0] }
  await expect.poll(notes, { timeout: 20_000 }).toContainEqual(expect.objectContaining(note))

  // Decides for the scripted model whether a message wants, names or agrees to an action. “Have
  // Mira count the mugs” is a wish but no agreement, as it does not begin with Yes.
  ollama.agree((message, _action, verb) => (WISHES[verb] ?? /^Yes/).test(message))
  const cards = () => button(main, 'chief.approve')
  await ask(
    'Are there lamps?',
    `Shall she? ${give('Count the lamps')}`,
    `Shall she? ${give('Count the lamps')}`,
  )
  await cards().click()
  await count(4)
  await ask(
    'Are there vases?',
    `Shall she? ${give('Count the vases')}`,
    `Shall she? ${give('Count the vases')}`,
  )
  await cards().waitFor()
  // The message agrees to the vases, which stay Orrin's because the question arose there. It names
  // the invoice itself, so that is a new order and goes to Vale.
  ollama.next(give('Count the vases'), give('Write the invoice'))
  await say(main, 'Yes, count the vases, and have her write the invoice')
  await count(6)
  // A mere yes names nothing else, so all that follows from it belongs to the question.
  await ask(
    'Are there bells?',
    `Shall she? ${give('Count the bells')}`,
    `Shall she? ${give('Count the bells')}`,
  )
  await cards().waitFor()
  ollama.next(give('Count the bells'), give('Polish the bells'))
  await say(main, 'Yes, go ahead with it')
  await count(8)
  // The same order in another project is one of its own, though the question still stands.
  await ask('Are there mugs?', `Shall she? ${give('Count the mugs')}`, `Shall she? ${give('Count the mugs')}`)
  await cards().waitFor()
  ollama.next(give('Count the mugs'))
  await say(main, 'Have Mira count the mugs')
  await count(9)

  // Kaelo is still at something else, for Orrin's project.
  await main.page.evaluate(
    projectId => void window.__tvkPlayer.run({ id: '', projectId, steps: [{ controlId: 'none' }] }),
    projects[0],
  )
  // The run above is not awaited, so these clicks can fall into it. They are the user's own and
  // count for Vale, the project on screen.
  await main.show('workflows')
  await main.click(`workflows.selected.${newsletter}`)
  await main.click('workflows.run-now')
  await count(10)
  await main.show('telemetry')
  await main.type('app.dispatch-a-task-to-your-agents-shi', 'Write by hand')
  await main.click('app.play-click-2')
  await count(11)
  // The chat's text is the message shown if the lists differ.
  expect(filed(), await talk(main).innerText()).toEqual([
    'List the discounts: Orrin',
    'Write the newsletter: Orrin',
    'Count the cups: Vale',
    'Count the lamps: Orrin',
    'Count the vases: Orrin',
    'Write the invoice: Vale',
    'Count the bells: Orrin',
    'Polish the bells: Orrin',
    'Count the mugs: Vale',
    'Write the newsletter: Vale',
    'Write by hand: Vale',
  ])
})
