/*
 * Calls the chief through the window's API instead of its input, and checks the answer returned,
 * the history and what the next request tells the model. `readyWindow` provides the chief and its
 * model in one go, and the later calls share one conversation through `SESSION`. Replies are
 * queued in the order in which the turn will ask for them.
 */
import { expect } from 'vitest'
import type { ChiefAnswer } from '../src/contract/index.ts'
import type { App } from './app.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const { addresses, ollama } = vendors
const story = storyWith(() => ({ addresses }))

const SESSION = 'a-conversation'
const action = (id: string, params = {}) =>
  `<capability_action>${JSON.stringify({ id, params })}</capability_action>`

/** The window of a workspace that has its chief and a model. */
async function readyWindow(app: App): Promise<AppWindow> {
  const main = await app.window()
  await main.page.waitForFunction(() => window.__tvkPlayer)
  await main.page.evaluate(async () => {
    window.__tvkPlayer.setReducedMotion(true)
    const { chief, providers } = window.tavik
    await chief.saveConfig({ onboardingComplete: true })
    await providers.add(
      { vendor: 'ollama', name: 'Ollama', type: 'local', defaultModel: 'small', enabled: true },
      '',
    )
  })
  return main
}

/**
 * The function runs in the page, where this module's variables don't exist, so the session and the
 * text are handed over as arguments.
 */
const say = ({ page }: AppWindow, text: string): Promise<ChiefAnswer> =>
  page.evaluate(([session, message]) => window.tavik.chief.chat(session, message), [SESSION, text] as const)

const history = ({ page }: AppWindow) =>
  page.evaluate(
    async session =>
      (await window.tavik.chief.getHistory(session)).map(({ role, content }) => `${role}: ${content}`),
    SESSION,
  )

story('the chief creates, reads and proposes on screen, and says what came of it', async ({ app }) => {
  const main = await readyWindow(app)
  // Four replies for one message. The first only promises, so the model is asked once more, and
  // the promise is missing from the `response` below.
  ollama.next(
    "I'll create the project right away.",
    `Creating it. ${action('project.create', { name: 'Lamps' })}`,
    action('dashboard.view'),
    'The project Lamps is there.',
  )
  expect(await say(main, 'Create a project Lamps and look at the dashboard')).toMatchObject({
    response: 'Creating it.\n\nThe project Lamps is there.',
    actions: [
      { id: 'project.create', status: 'done' },
      { id: 'dashboard.view', status: 'done', readExcerpt: expect.stringContaining('APP SCREEN CONTENT') },
    ],
  })
  expect(app.home.query('SELECT name FROM projects')).toEqual([{ name: 'Lamps' }])

  ollama.next(action('project.delete', { project: 'Lamps' }))
  const proposal = await say(main, 'Delete it again')
  if (!('capabilityProposal' in proposal)) throw new Error(JSON.stringify(proposal))
  const token = proposal.capabilityProposal?.token ?? ''
  await main.page.evaluate(([given, session]) => window.tavik.chief.declineCapability(given, session), [
    token,
    SESSION,
  ] as const)
  ollama.next('I deleted nothing, as you declined.')
  await say(main, 'Is it gone?')
  expect(JSON.stringify(ollama.asked.at(-1)?.body.messages)).toContain('nothing was executed')
  expect(app.home.query('SELECT archived FROM projects')).toEqual([{ archived: 0 }])
})

story('an application killed in the middle of a reply has lost no message', async ({ home, start }) => {
  const app = await start({ home, addresses })
  const main = await readyWindow(app)
  ollama.next('Hello.', { text: 'Half of', ending: 'silence' })
  await say(main, 'Hello')
  // Counted after the first answer, so that a higher number means that `And now?` has reached the
  // model.
  const asked = ollama.asked.length
  // Not awaited, as this reply never ends. The kill breaks the call off, and without the `catch`
  // that would be an unhandled rejection.
  void say(main, 'And now?').catch(() => {})
  await expect.poll(() => ollama.asked.length).toBeGreaterThan(asked)
  await app.kill()

  const again = await (await start({ home, addresses })).window()
  // The question is kept although its answer was cut off, and `Half of` is not in the history.
  expect(await history(again)).toEqual(['user: Hello', 'assistant: Hello.', 'user: And now?'])
  ollama.next('Now I answer.')
  expect(await say(again, 'Well?')).toMatchObject({ response: 'Now I answer.' })
})
