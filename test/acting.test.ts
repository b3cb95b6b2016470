/*
 * Drives the application from a typed request to a finished, refused or lost task, with scripted
 * models and local servers in place of the outside services. A story usually signs in at a suite
 * or connects an MCP server, hires an agent, gives it access, queues the model's replies and then
 * dispatches. The replies have to be queued in the order of the requests: first the routing, then
 * what the agent does. Outcomes are read from the window, the confirmation box, the task table or
 * the servers' own records. The Google server is shared between stories, so the one that switches
 * its account puts it back.
 */
import { expect } from 'vitest'
import type { App } from './app.ts'
import { action, button, context, meetKaelo, say, talk } from './chief.ts'
import { freePort } from './process.ts'
import { startGoogle } from './services/google.ts'
import { startMcp, type Tool } from './services/mcp.ts'
import { startMicrosoft } from './services/microsoft.ts'
import { signInAtSuite } from './services/suite.ts'
import { signIn } from './signIn.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import { telling } from './vendors/telling.ts'
import type { AppWindow } from './window.ts'
import { draw, run } from './workflow.ts'

/**
 * The servers have to run before `addresses` is put together, because the addresses are taken from
 * the running servers.
 */
const vendors = await startVendors()
const google = await startGoogle()
const microsoft = await startMicrosoft()
const addresses = {
  ...vendors.addresses,
  ...google.addresses,
  ...microsoft.addresses,
  'microsoft-callback': `http://localhost:${await freePort()}/callback`,
  'google-callback': `http://localhost:${await freePort()}/callback`,
}
/**
 * Stories that take a ready `app` get the addresses through this function. Those that call `start`
 * pass them along with their other options.
 */
const story = storyWith(() => ({ addresses }))

// The standing reply, for requests that find nothing queued by `next`. A story therefore scripts
// just the replies that matter to it and leaves later ones to this.
vendors.openai.always(telling)
vendors.anthropic.always(telling)

// `mail` can be called above its declaration because function declarations are hoisted. The arrow
// functions below it couldn't be used this early.
google.mails.push(
  mail(
    '18c2f3a4b5c6d7e8',
    'Invoice 4711',
    'Acme <billing@acme.example>',
    'Your invoice for December is attached.',
  ),
  mail('18c2f3a4b5c6d7e9', 'Lunch?', 'Bob <bob@example.org>', 'Are you free on Friday?'),
)

/**
 * Builds a message in the shape of Gmail's API, where the body is base64url and headers are a list
 * of pairs: `{ Subject: 'Lunch?' }` becomes `{ name: 'Subject', value: 'Lunch?' }`. The snippet
 * serves as the whole body too, so preview and text can't differ.
 */
function mail(id: string, subject: string, from: string, snippet: string) {
  const headers = Object.entries({ Subject: subject, From: from, Date: 'Fri, 18 Dec 2026 09:12:00 +0100' })
  const body = { data: Buffer.from(snippet).toString('base64url') }
  return {
    id,
    snippet,
    payload: { mimeType: 'text/plain', body, headers: headers.map(([name, value]) => ({ name, value })) },
  }
}

/** Adds a model, and agents who have no access to anything yet. */
const hire = ({ page }: AppWindow, ...names: string[]) => hireWith('openai', page, names)

/**
 * The inner function runs in the page and can't see this module's variables, so vendor and names
 * travel as an argument. It ends with a reload, after which callers fetch the window again through
 * `app.window()`, which goes through the sign-in before it hands the window over.
 */
const hireWith = (vendor: 'openai' | 'anthropic', page: AppWindow['page'], names: readonly string[]) =>
  page.evaluate(
    async ([vendor, hired]) => {
      const { agents, providers } = window.tavik
      const workspaceId = 'ws-default'
      const cloud = {
        vendor,
        name: vendor,
        type: 'cloud',
        defaultModel: '',
        enabled: true,
      } as const
      // A provider is added to an empty list only. A second call in the same home adds agents but
      // keeps the first vendor, whatever it is given.
      if ((await providers.list()).length === 0) await providers.add(cloud, 'key')
      for (const name of hired) await agents.create({ workspaceId, name, icon: '', color: '#4A9EFF' })
      location.reload()
    },
    [vendor, names] as const,
  )

/**
 * The router's verdict as the JSON text that a model would write. It has to be queued ahead of the
 * agent's tool calls, because a request is routed before an agent works on it.
 */
const routedTo = (platformId: string) =>
  JSON.stringify({ route: 'platform', platformId, confidence: 'high', reason: 'It is there.' })

/** A reply in which the model calls this tool, if it is offered. */
const taking =
  (name: string, input: object) =>
  ({ body }: { body: { tools?: { name: string; function?: { name: string } }[] } }) => {
    // OpenAI nests a tool's name under `function`, while Anthropic has it on the tool itself.
    // Reading both lets the same helper serve either vendor.
    const offered = body.tools?.map(tool => (tool.function ?? tool).name)
    // Tools are offered under names without dots, so `me.events.list` is looked for as
    // `me_events_list`. Comparing just the beginning also finds an alias with something appended;
    // of several matches the first is taken.
    const alias = offered?.find(each => each.startsWith(name.replaceAll('.', '_')))
    // A tool that isn't offered leads to a plain text instead of an exception, so the story goes
    // on and stops where it waits for the tool's effect.
    return alias ? { tool: { name: alias, input } } : `There is no ${name}.`
  }

/**
 * Returns once the button is pressed, not when the task exists or is done. Callers have to wait
 * for the outcome themselves.
 */
async function dispatch(main: AppWindow, text: string): Promise<void> {
  await main.type('app.dispatch-a-task-to-your-agents-shi', text)
  await main.click('app.play-click-2')
}

story('a mail is asked for in the dispatch bar, and found by an agent who was let in', async ({ app }) => {
  await signInAtSuite(app, 'google_workspace')
  await hire(await app.window(), 'Mira', 'Otto')
  const main = await app.window()
  // The routing is the only reply queued: without an agent who has access, the request is refused
  // before an agent could ask the model anything.
  vendors.openai.next(routedTo('gmail'))
  await dispatch(main, "Find Friday's invoice in my mail")
  await main.page.getByRole('alert').filter({ hasText: 'no agent has access to it' }).waitFor()
  await main.picture('acting-no-access', { width: 1280, height: 800 })

  await letIn(main, 'Otto')
  // Taken in this order: the routing once more, one tool call, then two plain texts. The routing
  // is needed again because the refused request is sent as a new one.
  vendors.openai.next(
    routedTo('gmail'),
    taking('search_threads', { query: 'invoice after:2026/12/17' }),
    'I have seen enough.',
    'Acme sent **Invoice 4711** on Friday, 18 December.',
  )
  // Nothing is typed again. The refused request has stayed in the bar, and pressing the button
  // sends it a second time.
  await main.click('app.play-click-2')
  const sheet = await openTask(main, "Find Friday's invoice")
  await sheet.getByText('Invoice 4711').waitFor()
  await sheet.getByText('OTTO').first().waitFor()
  await sheet.getByText('it has only read').waitFor()
  await main.picture('acting-mail-found', { width: 1280, height: 800 })
  await main.picture('acting-mail-found-small', { width: 960, height: 600 })
})

story(
  'of two accounts, an address in the request chooses one, and the result says which',
  async ({ start }) => {
    const app = await start({ addresses })
    await signInAtSuite(app, 'google_workspace')
    // The server signs in whoever `now.account` names. Swapping it between two sign-ins gives two
    // connections to the same suite, and the former account is put back for the stories that
    // follow.
    const { account } = google.now
    google.now.account = { email: 'vale@firm.example', name: 'Ann Vale' }
    await signInAtSuite(app, 'google_workspace')
    google.now.account = account
    await hire(await app.window(), 'Mira')
    const main = await app.window()
    await letIn(main, 'Mira')
    const ask = 'What is new at vale@firm.example?'
    vendors.openai.next(routedTo('gmail'))
    await dispatch(main, ask)
    const refusal = 'Gmail of Google Workspace (vale@firm.example), and no agent has access to it'
    await main.page.getByRole('alert').filter({ hasText: refusal }).waitFor()

    // `letIn` builds a regular expression from this text, so the bracket has to be escaped. With
    // the address begun in it, the pattern fits the second account alone.
    await letIn(main, 'Mira', 'Google Workspace \\(vale')
    vendors.openai.next(routedTo('gmail'), taking('search_threads', { query: 'invoice' }))
    await main.click('app.play-click-2')
    const sheet = await openTask(main, ask)
    await sheet.getByText('Google Workspace (vale@firm.example)', { exact: true }).waitFor()
    await main.picture('acting-two-accounts', { width: 1280, height: 800 })
    await main.picture('acting-two-accounts-small', { width: 960, height: 600 })
  },
)

/** Has a busy model find out that requests need no service, once `route` is called. */
function holdRouting() {
  const { promise: isRouted, resolve: route } = Promise.withResolvers<void>()
  const toNoService = JSON.stringify({ route: 'ai', confidence: 'high', reason: 'It needs none.' })
  // Routing requests are recognised by the words “task router” in their body. Other requests are
  // answered at once, so nothing but the hand-over is held up.
  vendors.openai.always(({ body }) =>
    JSON.stringify(body).includes('task router') ? { text: toNoService, until: isRouted } : 'Said.',
  )
  return route
}

/**
 * The same control that `dispatch` types into, for stories that read it or press keys in it.
 */
const field = 'app.dispatch-a-task-to-your-agents-shi'

story(
  'what was sent isn’t sent again after a look elsewhere, nor after a request of Kaelo’s',
  async ({ start }) => {
    const app = await start({ addresses })
    await signInAtSuite(app, 'google_workspace')
    await hire(await app.window(), 'Mira')
    const main = await app.window()
    const route = holdRouting()
    const { promise: isWorded, resolve: word } = Promise.withResolvers<void>()
    // A queued reply goes before the standing one from `holdRouting`, so this rewording is held by
    // its own promise and can be released while routing is still waiting.
    vendors.openai.next({ text: 'Praise the green lamp at length', until: isWorded })
    const wand = 'app.optimize-prompt-with-ai-magic-wand'
    await main.type(field, 'Praise the lamp')
    await main.click(wand)
    // Waits until the model has been asked for the rewording. Sending earlier could overtake that
    // request, and the story would no longer cover a rewording that arrives after the text was
    // sent.
    await expect.poll(() => JSON.stringify(vendors.openai.asked.at(-1)?.body)).toContain('Praise the lamp')
    await main.click('app.play-click-2')
    word()
    // The wand becomes usable again when the rewording has come in. Only then does the next check
    // mean something: the late text about the green lamp hasn't replaced what was sent.
    await expect.poll(() => main.control(wand).isEnabled()).toBe(true)
    expect(await main.read(field)).toBe('Praise the lamp')
    // Going to one view and back to the other must not make the sent text sendable again. Both
    // ways of sending are tried: the button is disabled, and Enter leads to no second task.
    await main.show('approvals')
    await main.show('telemetry')
    expect(await main.control('app.play-click-2').isDisabled()).toBe(true)
    await main.control(field).press('Enter')
    await main.page.getByText('“Praise the lamp” is being handed over').waitFor()
    // Not awaited here, so that the notice of the second hand-over can be seen while routing is
    // still held. The result is collected after `route()`.
    const byKaelo = main.page.evaluate(
      id =>
        window.__tvkPlayer.run({
          id: 'task.dispatch',
          steps: [{ controlId: id, input: 'Price the lamp' }, { controlId: 'app.play-click-2' }],
        }),
      field,
    )
    await main.page.getByText('“Price the lamp” is being handed over').waitFor()
    route()
    expect(await byKaelo).toMatchObject({ status: 'completed' })
    const tasks = () => app.home.query('SELECT text FROM tasks ORDER BY text')
    await expect.poll(tasks).toEqual([{ text: 'Praise the lamp' }, { text: 'Price the lamp' }])
    // A poll passes as soon as two tasks exist, and can't show that no third one follows. This
    // pause gives a repeated request time to turn up before the tasks are counted again.
    await main.page.waitForTimeout(500)
    expect(await main.read(field)).toBe('')
    expect(tasks()).toHaveLength(2)
  },
)

story('what is sent while another request is still being handed over follows it, once', async ({ start }) => {
  const app = await start({ addresses })
  await signInAtSuite(app, 'google_workspace')
  await hire(await app.window(), 'Mira')
  const main = await app.window()
  const route = holdRouting()
  await dispatch(main, 'Praise the lamp')
  await main.page.getByText('“Praise the lamp” is being handed over').waitFor()
  await main.type(field, 'Price the lamp')
  // Enter is pressed twice on purpose: the second press must not queue the same text again. The
  // exact list of two finished tasks below proves it.
  await main.page.keyboard.press('Enter')
  await main.page.keyboard.press('Enter')
  await main.page.getByText('What you have written since follows it.').waitFor()
  // The view is left before routing is released, so the waiting request has to be sent without the
  // user looking at the bar.
  await main.show('approvals')
  route()
  // Ordered by creation, so the list also shows that the waiting request came after the one it was
  // waiting for.
  const done = () => app.home.query("SELECT text FROM tasks WHERE status = 'done' ORDER BY created_at")
  await expect.poll(done).toEqual([{ text: 'Praise the lamp' }, { text: 'Price the lamp' }])
  await main.show('telemetry')
  await expect.poll(() => main.read(field)).toBe('')
})

story(
  'what Kaelo hands over while the model is busy counts as handed over, and says if it can’t begin',
  async ({ start }) => {
    // `app.call` reaches into functions of the main process, which needs the sources instead of
    // the build.
    const app = await start({ addresses, fromSources: true })
    await signInAtSuite(app, 'google_workspace')
    await hire(await app.window(), 'Mira')
    const main = await app.window()
    const { promise: isRouted, resolve: route } = Promise.withResolvers<void>()
    // The verdict is held, and it names a service to which Mira has no access. The hand-over
    // therefore looks fine at first and fails only after `route()`.
    vendors.openai.next({ text: routedTo('gmail'), until: isRouted })
    // The user's own unfinished draft, with an agent chosen. The hand-over uses the same bar, and
    // both parts of the draft have to be back afterwards.
    await main.page.getByRole('combobox', { name: 'Agent' }).click()
    await main.page.getByRole('option', { name: 'Mira' }).click()
    await main.type(field, 'Compare the lamps of')
    await main.control('app.play-click-2').focus()
    const request = { request: "Find Friday's invoice in my mail" }
    const outcome = await app.call('capabilities', 'dispatchDescriptor', 'task.dispatch', request, context)
    expect(outcome).toMatchObject({
      status: 'done',
      ending: 'started',
      evidence: expect.stringContaining('It is being handed over'),
    })
    const told = () =>
      main.page.evaluate(async id => {
        const messages = await window.tavik.chief.getHistory(id)
        return messages.map(({ content }) => content)
      }, context.sessionId)
    // As long as the verdict is held there is nothing to report. The message in the conversation
    // must come from the failure, not from the call that has already answered “started”.
    expect(await told()).toEqual([])
    route()
    await expect
      .poll(told)
      .toEqual([expect.stringMatching(/^\[Not begun after all: .*Friday.*no agent has access/)])
    // What the user had begun before is theirs to go on with.
    await expect.poll(() => main.read(field)).toBe('Compare the lamps of')
    expect(await main.read('app.dispatch-agent')).toMatchObject({ label: 'Mira' })
    // With the draft back in the bar, writing into the field on the user's behalf is refused, so
    // the words of the user aren't overwritten.
    const over = await app.call('capabilities', 'dispatchDescriptor', field, { value: 'Hi' }, context)
    expect(over).toMatchObject({ status: 'failed', reason: expect.stringContaining('has begun to write') })
  },
)

story(
  'what Kaelo has handed over and couldn’t begin is told after the window was loaded anew, and by the next start',
  async ({ home, start }) => {
    const app = await start({ home, addresses })
    await signInAtSuite(app, 'google_workspace')
    await hire(await app.window(), 'Mira')
    const main = await app.window()
    await meetKaelo(main)
    // Three replies for one order: Kaelo's action, a routing that falls silent, and Kaelo's
    // closing words. The silence keeps the hand-over open for good, so whatever ends the window or
    // the application also loses the request.
    const order = async (request: string) => {
      const never = { text: 'Wait', ending: 'silence' } as const
      vendors.openai.next(
        action('task.dispatch', { request, agent: 'Mira' }),
        never,
        `Mira is at it: ${request}.`,
      )
      await say(main, `Have Mira ${request}`)
      await talk(main).getByText(`Mira is at it: ${request}.`).waitFor()
    }
    await order('praise the lamp')
    await main.page.reload()
    await signIn(main)
    await talk(main).getByText('couldn’t begin. The window was closed or loaded anew').waitFor()

    await order('price the lamp')
    // The answer has to be registered before the window closes, since closing raises the message
    // box. `response` is the index of the pressed button, so 1 is the second one.
    app.person.answer('dialog.showMessageBox', { response: 1 })
    // `void` drops the promise, so the evaluation doesn't wait for a window that is about to go.
    await main.page.evaluate(() => void window.tavik.window.close())
    await expect.poll(() => JSON.stringify(app.person.notices)).toContain('• “price the lamp”')
    await app.kill()

    const again = await (await start({ home, addresses })).window()
    await talk(again).getByText('couldn’t begin. DuvevOV was closed').waitFor()
    await again.picture('acting-lost', { width: 1280, height: 800 })
    await again.picture('acting-lost-small', { width: 960, height: 600 })
    expect(home.query('SELECT text FROM tasks')).toEqual([])
    // One message for the reload and one for the end of the application. A third would mean that
    // the new start has reported the first loss again.
    expect(await talk(again).getByText('couldn’t begin').count()).toBe(2)
  },
)

/** Gives an agent access to the first connection. The dispatch bar has told the user to do that. */
async function letIn(main: AppWindow, name: string, service = 'Google Workspace'): Promise<void> {
  await main.click('app.openSettings')
  await main.click('settings.tab.agents')
  const row = main.page.getByRole('tabpanel').getByRole('listitem').filter({ hasText: name })
  await row.getByRole('button', { name: /edit/i }).click()
  // Counting from 1 to 5 makes five clicks, which lead to the step with the access lists.
  for (let step = 1; step < 6; step++) await main.click('wizard.agent.next')
  await main.page
    .getByLabel(new RegExp(`^Access to ${service}`))
    .first()
    .selectOption('write')
  await main.click('wizard.agent.save')
  // Saving takes a moment. The button's disappearance tells that the wizard is gone, and settings
  // are closed only after that.
  await main.control('wizard.agent.save').waitFor({ state: 'detached' })
  await main.click('settings.close')
}

/** Connects an MCP server of the user's own, and lets an agent do everything there. */
async function connectWiki(app: App, name: string, tool: Tool) {
  // The server is returned along with the window, because its `ran` list is the proof of which
  // tools were really called.
  const server = await startMcp([tool])
  server.now.admits = 'anybody'
  await hire(await app.window(), name)
  const main = await app.window()
  await main.page.evaluate(
    async ([agentName, mcpServerUrl]) => {
      const { agents, platforms } = window.tavik
      const workspaceId = 'ws-default'
      const names = { platformId: 'custom_mcp', platformName: 'Wiki', platformIcon: '', alias: 'Our wiki' }
      const category = 'productivity'
      const added = await platforms.add({ workspaceId, category, authType: 'mcp', ...names, mcpServerUrl })
      const agent = (await agents.list(workspaceId)).find(each => each.name === agentName)
      // Stops here if the preparation failed, instead of letting the story run into a timeout
      // later on.
      if (!added.success || !agent) throw new Error('Not prepared')
      // With approval required, a change leads to the confirmation box that the stories below
      // answer.
      const access = {
        credentialId: added.credential.id,
        accessLevel: 'write',
        requiresApproval: true,
      } as const
      const permission = { ...names, category, allowedActions: [], ...access }
      await agents.update(agent.id, { webPlatformPermissions: [permission] })
    },
    [name, server.address] as const,
  )
  return { main, server }
}

story('an appointment at Microsoft is moved by its name, with one question', async ({ home, start }) => {
  const app = await start({ home, addresses })
  // Read once, so that a midnight passing during the story can't shift the expected times.
  const today = Date.now()
  /** So many hours after the last midnight on the user's clock. */
  const at = (hours: number) => new Date(new Date(today).setHours(hours, 0, 0, 0))
  const inGraph = (time: Date) => ({ dateTime: time.toISOString(), timeZone: 'UTC' })
  microsoft.calendar.push({ id: 'e1', subject: 'Dentist', start: inGraph(at(60)), end: inGraph(at(61)) })
  await signInAtSuite(app, 'microsoft_365')
  await hireWith('anthropic', (await app.window()).page, ['Nora'])
  const main = await app.window()
  await letIn(main, 'Nora', 'Microsoft 365')
  vendors.anthropic.next(routedTo('microsoft_365'), taking('me.events.list', {}))
  await dispatch(main, 'Which appointments do I have?')
  // One request is the routing, so a second one shows that the agent has begun to work.
  await expect.poll(() => vendors.anthropic.asked.length).toBeGreaterThan(1)
  const sheet = await openTask(main, 'Which appointments')
  await sheet.getByText('Dentist').first().waitFor()
  await main.page.keyboard.press('Escape')

  // The model names the event by its title in lower case instead of `e1`, and gives a day without
  // a time. The Swedish format yields such a day as year-month-day, for example 2026-12-22.
  const to = { id: 'dentist', start: { dateTime: at(108).toLocaleDateString('sv') } }
  vendors.anthropic.next(routedTo('microsoft_365'), taking('me.events.update', to))
  await dispatch(main, 'Move my dentist appointment by two days')
  const question = await app.box()
  await question.getByText(/on “Dentist \(.* → .*\)”/).waitFor()
  await question.screenshot({ path: 'out/pictures/acting-dentist.png' })
  await question.getByRole('button', { name: 'Proceed' }).click()
  // Noon is kept although the model gave only a date: the event goes from `at(60)` to `at(108)`,
  // which is 48 hours on the clock.
  await expect.poll(() => microsoft.calendar[0]?.start.dateTime).toBe(at(108).toISOString())
})

/**
 * Tools as real servers have them, which vendors refuse: without fields, with lists of anything, with alternatives,
 * long texts or odd names.
 */
const AWKWARD: readonly Tool[] = [
  { name: 'list_issues', readOnly: true, description: 'Lists issues. '.repeat(100) },
  {
    name: 'create_issue',
    readOnly: false,
    inputSchema: {
      properties: { $title: { type: 'string' }, labels: { type: 'array' } },
      anyOf: [{ required: ['$title'] }, { properties: { template: { type: 'string' } } }],
    },
  },
]

story('a service gets a key and its own server, and an agent reads and acts there', async ({ app }) => {
  const server = await startMcp(AWKWARD)
  // The server admits this key alone, so the connection further down succeeds only if the key
  // typed into settings reaches it.
  server.now.admits = { key: 'lin_key' }
  await hire(await app.window(), 'Lina')
  const main = await app.window()
  await main.click('app.openSettings')
  await main.click('settings.connections')
  await main.click('settings.add-platform')
  await main.click('settings.selected-2.linear')
  await main.page.getByText('A key alone does nothing here yet').waitFor()
  await main.picture('acting-linear-new', { width: 1280, height: 800 })
  await main.type('settings.toggle-cred-fields-3', 'lin_key')
  await main.click('settings.save')
  await main.page.getByText('Agents work in Linear through its own MCP server').waitFor()
  await main.picture('acting-linear-card', { width: 1280, height: 800 })
  await main.picture('acting-linear-card-small', { width: 960, height: 600 })
  await button(main, 'settings.server-address').fill(server.address)
  await button(main, 'settings.save-server').click()
  await main.page.getByText('MCP ✓ 2 tools').waitFor()
  await main.picture('acting-linear-connected', { width: 1280, height: 800 })
  await main.click('settings.close')
  await letIn(main, 'Lina', 'Linear')

  vendors.openai.next(routedTo('linear'), taking('list_issues', {}))
  await dispatch(main, 'Which issues are open?')
  await expect
    .poll(() => app.home.query("SELECT status FROM tasks WHERE text LIKE 'Which%'"))
    .toEqual([{ status: 'done' }])
  // The reading tool has run without a box being answered. The changing one below waits for
  // “Proceed”.
  expect(server.ran).toEqual(['list_issues'])
  // The schema calls this field `$title`, while the model answers with `title`. The call must
  // reach the server all the same.
  vendors.openai.next(routedTo('linear'), taking('create_issue', { title: 'Lamp flickers' }))
  await dispatch(main, 'Create an issue that the lamp flickers')
  const question = await app.box()
  await question.getByText('Lamp flickers', { exact: true }).waitFor()
  await question.getByRole('button', { name: 'Proceed' }).click()
  await expect.poll(() => server.ran).toEqual(['list_issues', 'create_issue'])
})

/**
 * The name matches as a part and in any case, so the beginning of a request is enough; the first
 * match is opened. The dialog isn't awaited, so callers wait for something inside it.
 */
async function openTask(main: AppWindow, text: string) {
  await main.page.getByRole('button', { name: text }).first().click()
  return main.page.getByRole('dialog', { name: 'Task' })
}

story('what an agent would delete is shown first, and stays when the user says no', async ({ app }) => {
  const { main, server } = await connectWiki(app, 'Juno', { name: 'delete_page', readOnly: false })
  vendors.openai.next(routedTo('custom_mcp'), taking('delete_page', { title: 'Old prices' }))
  await dispatch(main, 'Delete the page about the old prices')
  const question = await app.box()
  await question.getByText('Old prices', { exact: true }).waitFor()
  await question.getByRole('button', { name: 'Cancel' }).click()

  const sheet = await openTask(main, 'Delete the page')
  await sheet.getByText('tool execution of "delete_page" was declined by the user').waitFor()
  await main.picture('acting-declined', { width: 1280, height: 800 })
  await main.page.keyboard.press('Escape')

  vendors.openai.next(routedTo('custom_mcp'), taking('delete_page', { title: 'New prices' }))
  await dispatch(main, 'Delete the new prices')
  const later = await app.box()
  await later.getByText('New prices', { exact: true }).waitFor()
  // The connection is removed while the question is open. Agreeing afterwards must not be enough:
  // the task ends with an error, and the server's empty list shows that neither page was deleted.
  await main.page.evaluate(async () => {
    const { list, remove } = window.tavik.platforms
    const wiki = (await list('ws-default')).findLast(({ platformId }) => platformId === 'custom_mcp')
    await remove(wiki?.id ?? '')
  })
  await later.getByRole('button', { name: 'Proceed' }).click()
  const error = () => app.home.query("SELECT error FROM tasks WHERE text = 'Delete the new prices'")
  await expect
    .poll(error)
    .toEqual([{ error: expect.stringContaining('connection that this needs was removed') }])
  expect(server.ran).toEqual([])
})

story('whoever closes the window below a question is asked again over another', async ({ app }) => {
  const { main } = await connectWiki(app, 'Otis', { name: 'delete_page', readOnly: false })
  // Holds the tool call back until the Cockpit is in front, so that the question opens over that
  // window and not over the main one.
  const opened = Promise.withResolvers<void>()
  const decide = taking('delete_page', { title: 'Old prices' })
  vendors.openai.next(routedTo('custom_mcp'), asked => {
    const reply = decide(asked)
    // A text reply means the tool wasn't offered. It is passed on as it is, because spreading a
    // string would yield its single characters.
    return typeof reply === 'string' ? reply : { ...reply, until: opened.promise }
  })
  await dispatch(main, 'Remove the old prices')
  await app.orb('overlayBridge.cockpitToggle()')
  const inFront = async () => (await app.person.look()).find(({ isFocused }) => isFocused)
  await expect.poll(inFront).toMatchObject({ title: expect.stringContaining('Cockpit') })
  opened.resolve()
  const box = await app.box()
  await box.getByText('Old prices', { exact: true }).waitFor()
  // The second toggle closes the Cockpit, and the box above it goes too. `app.box()` leaves out
  // pages it has already returned, so the next call can only yield a new question.
  await app.orb('overlayBridge.cockpitToggle()')
  await expect.poll(() => box.isClosed()).toBe(true)
  const again = await app.box()
  await again.getByText('Old prices', { exact: true }).waitFor()
  await again.getByRole('button', { name: 'Proceed' }).click()
  await expect
    .poll(() => app.home.query("SELECT status FROM tasks WHERE text LIKE 'Remove the old%'"))
    .toEqual([{ status: 'done' }])
})

story(
  'a change under way when the application was killed is told of, and not made again',
  async ({ home, start }) => {
    const app = await start({ home, addresses })
    // The tool never finishes, so the change is still under way when the application is killed.
    // Whether it took effect can't be known from the outside.
    const silent = { name: 'send_letter', readOnly: false, run: () => new Promise<object>(() => {}) }
    const { main, server } = await connectWiki(app, 'Pell', silent)
    vendors.openai.next(routedTo('custom_mcp'), taking('send_letter', { to: 'Ann' }))
    await dispatch(main, 'Send Ann the letter')
    await app.answerBox('Proceed')
    // Killing any earlier could hit a task whose change had not reached the server yet, which is a
    // different case.
    await expect.poll(() => server.ran).toEqual(['send_letter'])
    await app.kill()

    const again = await (await start({ home, addresses })).window()
    await again.show('telemetry')
    await again.page.getByRole('list', { name: 'Tasks' }).getByText('perhaps done').waitFor()
    const sheet = await openTask(again, 'Send Ann the letter')
    await sheet.getByText('may have been carried out all the same').waitFor()
    await again.picture('acting-not-known', { width: 1280, height: 800 })
    // Retrying could send the letter twice, so it isn't offered. The server belongs to the test
    // and outlives the kill, so its single entry covers both starts.
    expect((await again.controls()).filter(({ id }) => id === 'taskDetail.retry')).toEqual([])
    expect(server.ran).toHaveLength(1)
  },
)

story(
  'a step that has looked into a table shows what it would change there, and waits',
  async ({ start }) => {
    const app = await start({ addresses })
    const sheet = 'the-expenses-of-the-user-2026'
    google.files.set(sheet, { name: 'Expenses 2026' })
    google.spreadsheets.set(sheet, {
      Tabelle1: [
        ['What', 'Amount'],
        ['Lamp', '60'],
      ],
    })
    await signInAtSuite(app, 'google_workspace')
    await hire(await app.window(), 'Vera')
    const main = await app.window()
    const account = await main.page.evaluate(async () => {
      const { platforms } = window.tavik
      return (await platforms.list('ws-default'))[0]?.id ?? ''
    })
    // The step names its connection itself, which is why this story gets along without `letIn`.
    const stepConfig = { platformId: 'google_sheets', platformCredentialId: account }
    const change = {
      name: 'The lamp has cost 80',
      agent: 'Vera',
      outputType: 'PlatformAction',
      stepConfig,
    } as const
    const workflowId = await draw(main, 'Prices', [change])
    // The first call only reads. The second is an update without arguments, which must not become
    // the proposal; the step goes on to the third, complete one.
    vendors.openai.next(
      taking('spreadsheets.values.get', { spreadsheetId: sheet }),
      taking('spreadsheets.values.update', {}),
      taking('spreadsheets.values.update', { spreadsheetId: sheet, range: 'B2', values: [[80]] }),
    )
    await run(main, workflowId)
    await main.show('approvals')
    // The new and the old value as the page joins them. The locator is evaluated anew at each use,
    // so it also serves for the workflow view below.
    const overwritten = main.page.getByRole('definition').filter({ hasText: /^80instead of60$/ })
    await overwritten.waitFor()
    await main.picture('acting-waits', { width: 1280, height: 800 })
    await main.picture('acting-waits-small', { width: 960, height: 600 })
    await main.show('workflows')
    await main.click(`workflows.selected.${workflowId}`)
    await overwritten.waitFor()
    await main.picture('acting-waits-node', { width: 1280, height: 800 })
    await main.page.getByRole('button', { name: 'Approve' }).first().click()
    // B2 is the second column of the second row, hence index 1 of the table. The amount arrives as
    // the text `80`, though the model gave a number.
    await expect.poll(() => google.spreadsheets.get(sheet)?.Tabelle1?.[1]).toEqual(['Lamp', '80'])
  },
)
