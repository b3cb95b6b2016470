import { expect } from 'vitest'
import type { App } from './app.ts'
import { freePort } from './process.ts'
import { CLIENT } from './services/accounts.ts'
import { startGoogle } from './services/google.ts'
import { storyWith } from './story.ts'
import { startVendors } from './vendors/index.ts'
import type { AppWindow } from './window.ts'

const vendors = await startVendors()
const google = await startGoogle()
const addresses = {
  ...vendors.addresses,
  ...google.addresses,
  'google-callback': `http://localhost:${await freePort()}/callback`,
}
const story = storyWith(() => ({ addresses }))

google.mails.push(
  mail(
    '18c2f3a4b5c6d7e8',
    'Invoice 4711',
    'Acme <billing@acme.example>',
    'Your invoice for December is attached.',
  ),
  mail('18c2f3a4b5c6d7e9', 'Lunch?', 'Bob <bob@example.org>', 'Are you free on Friday?'),
)

function mail(id: string, subject: string, from: string, snippet: string) {
  const headers = Object.entries({ Subject: subject, From: from, Date: 'Fri, 18 Dec 2026 09:12:00 +0100' })
  const body = { data: Buffer.from(snippet).toString('base64url') }
  return {
    id,
    snippet,
    payload: { mimeType: 'text/plain', body, headers: headers.map(([name, value]) => ({ name, value })) },
  }
}

/** The user signs in to Google, with a model and two agents at hand. */
async function prepare(app: App): Promise<AppWindow> {
  const main = await app.window()
  const signedIn = main.page.evaluate(async ({ id, secret }) => {
    const { agents, platforms, providers } = window.tavik
    const cloud = {
      vendor: 'openai',
      name: 'OpenAI',
      type: 'cloud',
      defaultModel: '',
      enabled: true,
    } as const
    await providers.add(cloud, 'key')
    for (const name of ['Mira', 'Otto']) {
      await agents.create({ workspaceId: 'ws-default', name, icon: '', color: '#4A9EFF' })
    }
    return platforms.connectOAuth('google_workspace', id, secret)
  }, CLIENT)
  const opened = () => app.person.notices.find(({ kind }) => kind === 'shell.openExternal')?.details
  await expect.poll(opened).toBeDefined()
  await fetch((opened() as { url: string }).url)
  expect(await signedIn).toMatchObject({ success: true })
  await main.page.reload()
  return app.window()
}

const routedTo = (platformId: string) =>
  JSON.stringify({ route: 'platform', platformId, confidence: 'high', reason: 'It is there.' })

/** The model takes this tool. */
const taking =
  (name: string, input: object) =>
  ({ body }: { body: { tools?: { function: { name: string } }[] } }) => {
    const alias = body.tools?.find(tool => tool.function.name.startsWith(name))?.function.name
    return alias ? { tool: { name: alias, input } } : `There is no ${name}.`
  }

async function dispatch(main: AppWindow, text: string): Promise<void> {
  await main.type('app.dispatch-a-task-to-your-agents-shi', text)
  await main.click('app.play-click-2')
}

story('a mail is asked for in the dispatch bar, and found by an agent who was let in', async ({ app }) => {
  const main = await prepare(app)
  vendors.openai.next(routedTo('gmail'))
  await dispatch(main, "Find Friday's invoice in my mail")
  await main.page.getByRole('alert').filter({ hasText: 'no agent has access to it' }).waitFor()
  await main.picture('acting-no-access', { width: 1280, height: 800 })

  await letIn(main, 'Otto')
  vendors.openai.next(routedTo('gmail'), taking('search_threads', { query: 'invoice after:2026/12/17' }))
  await main.click('app.play-click-2')
  await main.page.getByRole('button', { name: "Find Friday's invoice" }).first().click()
  const sheet = main.page.getByRole('dialog', { name: 'Task' })
  await sheet.getByText('Invoice 4711').waitFor()
  await sheet.getByText('OTTO').first().waitFor()
  await main.picture('acting-mail-found', { width: 1280, height: 800 })
  await main.picture('acting-mail-found-small', { width: 960, height: 600 })
})

/** Gives an agent access to the first connection, as the bar has said. */
async function letIn(main: AppWindow, name: string): Promise<void> {
  await main.click('app.openSettings')
  await main.click('settings.tab.agents')
  const row = main.page.getByRole('tabpanel').getByRole('listitem').filter({ hasText: name })
  await row.getByRole('button', { name: /edit/i }).click()
  for (let step = 1; step < 6; step++) await main.click('wizard.agent.next')
  await main.page.getByLabel(/^Access to Google Workspace/).selectOption('write')
  await main.click('wizard.agent.save')
  await main.control('wizard.agent.save').waitFor({ state: 'detached' })
  await main.click('settings.close')
}
