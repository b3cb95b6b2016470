/*
 * Drives the settings window through adding, checking, renewing and removing platform connections,
 * with the remote side played by servers that are started here. The Google server and the one that
 * answers for GitHub are shared by the stories through `addresses`, so whatever a story leaves in
 * `google.now` also holds for later ones, while MCP servers are started inside the stories that
 * use them. A sign-in has two sides that run at once: `consent` waits for the page that the
 * application opens in the browser, and the story goes on clicking meanwhile. At the end of some
 * stories, `secretsIn` searches what the application has written to disk.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { App } from './app.ts'
import { hire } from './hire.ts'
import { freePort } from './process.ts'
import { CLIENT } from './services/accounts.ts'
import { startGoogle } from './services/google.ts'
import { startMcp } from './services/mcp.ts'
import { serve } from './services/serve.ts'
import { storyWith } from './story.ts'
import type { AppWindow } from './window.ts'
import { draw } from './workflow.ts'

const google = await startGoogle()
/**
 * Refuses whatever key it is sent, so the result of a GitHub test here doesn't depend on the key
 * that was typed.
 */
const github = await serve(() => Response.json({ message: 'Bad credentials' }, { status: 401 }))
/**
 * The callback ports are picked once for the whole run. The application that is started again
 * after a kill thereby gets the same addresses as before.
 */
const addresses = {
  ...google.addresses,
  github,
  'google-callback': `http://localhost:${await freePort()}/callback`,
  'mcp-callback': `http://localhost:${await freePort()}/callback`,
}
const story = storyWith(() => ({ addresses }))

/** Does what the user does in their browser: agrees, and is sent back to the application. */
async function consent(app: App): Promise<string> {
  const opened = () => app.person.notices.filter(({ kind }) => kind === 'shell.openExternal')
  // Counts the pages opened so far, synchronously, before the first `await`. Callers therefore
  // have to call this before the click that starts the sign-in, and await it afterwards. Called
  // too late, it would count the new page as an old one and wait for another: with two old
  // notices, it waits until there are exactly three.
  const before = opened().length
  await expect.poll(() => opened().length).toBe(before + 1)
  const details = opened().at(-1)?.details as { url: string } | undefined
  // `fetch` follows redirects, so the text is that of the page where the sign-in ended. Callers
  // can tell from it whether it went well or stopped at an error.
  return (await fetch(details?.url ?? '')).text()
}

/**
 * Adds a Google connection for whichever account `google.now` holds at the moment. It returns once
 * the form has gone, so that the next click meets the list and not a form that is about to close.
 */
async function connect(app: App, main: AppWindow): Promise<void> {
  await main.click('settings.add-platform')
  await main.click('settings.selected-2.google_workspace')
  await main.type('settings.toggle-cred-fields', CLIENT.id)
  await main.type('settings.toggle-cred-fields-2', CLIENT.secret)
  const consented = consent(app)
  await main.click('settings.save')
  expect(await consented).toContain(google.now.account.email)
  await main.control('settings.save').waitFor({ state: 'detached' })
}

/**
 * A locator looks the elements up anew at each use. A story can keep the result from when there
 * was one card and still count two later.
 */
const cards = ({ page }: AppWindow) => page.locator('[role=tabpanel] li[data-state]')
const connections = ({ page }: AppWindow) => page.evaluate(() => window.tavik.platforms.list('ws-default'))

story(
  'a Google account is connected, tested, signed in again and outlives a crash',
  async ({ home, start }) => {
    // Started by the story itself, with a home that it keeps hold of, because a second start has
    // to find what the first one stored.
    const app = await start({ home, addresses })
    const main = await app.window()
    await main.click('app.openSettings')
    await main.click('settings.connections')
    google.now.unticks = ['calendar']
    // The token ends so soon that the next request refreshes it.
    google.now.lives = 60
    await connect(app, main)
    const card = cards(main)
    expect(await card.textContent()).toMatch(
      /ann@example\.org.*✓ connected.*Gmail.*Drive.*Not allowed: Calendar/,
    )

    // Signing in again with everything ticked has to change the card in place, so the count stays
    // at 1. Only the sign-in with another account below makes it 2.
    google.now.unticks = []
    const [first] = await connections(main)
    const consented = consent(app)
    await main.click(`settings.sign-in-again.${first?.id}`)
    await consented
    await expect.poll(() => card.textContent()).not.toContain('Not allowed')
    expect(await card.count()).toBe(1)
    google.now.account = { email: 'bob@example.org', name: 'Bob' }
    await connect(app, main)
    await expect.poll(() => card.count()).toBe(2)

    // After a restart, the tokens from the sign-in are still there.
    const [ann] = await connections(main)
    // This promise never settles, so the refresh is still unanswered when the application is
    // killed. The list of requests is emptied as well, since an earlier refresh could otherwise
    // satisfy the poll below before the new one has arrived.
    google.now.answers = new Promise(() => {})
    google.asked.length = 0
    await main.click(`settings.test.${ann?.id}`)
    await expect.poll(() => google.asked.at(-1)?.grant_type).toBe('refresh_token')
    await app.kill()
    // Lets Google answer again before the restart. Otherwise, the test of the connection would
    // hang in the new process too.
    google.now.answers = Promise.resolve(undefined)

    const again = await (await start({ home, addresses })).window()
    await again.click('app.openSettings')
    await again.click('settings.connections')
    // The id was read before the kill, so this click also shows that the connection has kept it.
    await again.click(`settings.test.${ann?.id}`)
    await again.page.getByText('Connected as ann@example.org (12,345 messages)').waitFor()
    expect(secretsIn(join(home.path, 'DuvevOV'))).toEqual([])
  },
)

story(
  'an MCP server is added by its address, signed in to, and offers a new sign-in when it ends',
  async ({ app }) => {
    const server = await startMcp([{ name: 'read' }, { name: 'write' }, { name: 'search' }])
    const main = await app.window()
    await main.click('app.openSettings')
    await main.click('settings.connections')
    await main.click('settings.add-platform')
    await main.click('settings.selected-2.custom_mcp')
    await main.type('settings.mcp-url', server.address)
    await main.click('settings.save')
    await cards(main).waitFor()
    // The list is read once, without polling, which is why the card is awaited first. The default
    // is for the type checker: with an empty list, the clicks below would find no control.
    const [{ id } = { id: '' }] = await connections(main)
    const verify = () => main.click(`settings.toggle-mcp-verify-busy.${id}`)
    const signIn = async () => {
      const consented = consent(app)
      await main.click(`settings.toggle-mcp-verify-busy-2.${id}`)
      await consented
      await main.page.getByText('MCP ✓ 3 tools').waitFor()
    }
    await verify()
    await signIn()

    // The token ends, and the server restarts.
    server.signIn.expire()
    // With its sessions cleared, the server no longer knows the one that the application may still
    // be using. The check that follows has to manage without a visit to the browser.
    server.sessions.clear()
    await verify()
    await main.page.getByText('MCP ✓ 3 tools').waitFor()
    // A withdrawn sign-in differs from an expired token: the check now has to end as unverified,
    // and the tools come back only after the user has signed in again.
    server.signIn.withdraw()
    await verify()
    await main.page.getByText('MCP unverified').waitFor()
    await signIn()

    const other = await startMcp([{ name: 'read' }])
    other.now.admits = 'anybody'
    const token = 'private-address-of-24-or-more'
    await main.click(`settings.add-named-server.${id}`)
    await main.type('settings.server-name-product-id-e-g-zoho-cr', 'zoho_crm')
    await main.type('settings.mcp-server-url', `${other.address.replace('/mcp', '')}/u/${token}/mcp`)
    await main.click('settings.add')
    // Without `exact`, a longer text that contains these words would match as well.
    await main.page.getByText('✓ 1 tool', { exact: true }).waitFor()
    expect(await cards(main).textContent()).not.toContain(token)
    expect(secretsIn(app.home.inside('DuvevOV'))).toEqual([])
    await main.click(`settings.remove-2.${id}`)
    await main.click(`settings.remove-2.${id}.confirm`)
    await cards(main).waitFor({ state: 'detached' })
    await main.click('settings.close')
  },
)

/** The files in which a key, a token or a client secret can be read. */
function secretsIn(folder: string): string[] {
  // The recursive listing holds folders too, which can't be read as files and are sorted out
  // below. Latin-1 turns each byte into one character, so databases and other binary files can be
  // searched like text. A token such as `access-0123abcd-` is found only where it stands
  // unencrypted.
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(name => join(folder, name))
  return files.filter(
    file =>
      statSync(file).isFile() &&
      /(access|refresh)[-_][0-9a-f]{8}-|own-client-secret|private-address/.test(readFileSync(file, 'latin1')),
  )
}

story('a sign-in that can’t end is cancelled, and goes well the next time', async ({ app }) => {
  const main = await app.window()
  await main.click('app.openSettings')
  await main.click('settings.connections')
  await main.click('settings.add-platform')
  await main.click('settings.selected-2.google_workspace')
  await main.click('settings.save')
  await main.page.getByText('Both Client ID and Client Secret are required.').waitFor()
  await main.type('settings.toggle-cred-fields', 'mistyped')
  await main.type('settings.toggle-cred-fields-2', CLIENT.secret)
  // Google stops at an error page and sends nobody back, so the application would go on waiting.
  // The click on `settings.ctrl-2` is what ends the attempt.
  const mistaken = consent(app)
  await main.click('settings.save')
  expect(await mistaken).toContain('Error 400')
  await main.click('settings.ctrl-2')
  await main.page.getByText('The sign-in was cancelled.').waitFor()

  // Only the ID is typed again. The form has to have kept the secret through the cancelled
  // attempt.
  await main.type('settings.toggle-cred-fields', CLIENT.id)
  const consented = consent(app)
  await main.click('settings.save')
  await consented
  await expect.poll(() => cards(main).count()).toBe(1)
  await main.click('settings.close')
})

story(
  'the chief tests a connection whose key is wrong, and learns that it doesn’t work',
  async ({ start }) => {
    const app = await start({ fromSources: true, addresses })
    const main = await app.window()
    await main.page.waitForFunction(() => window.__tvkPlayer)
    await main.click('app.openSettings')
    await main.click('settings.connections')
    await main.click('settings.add-platform')
    await main.click('settings.selected-2.github')
    await main.type('settings.toggle-cred-fields-3', 'ghp_wrong')
    await main.click('settings.save')
    await cards(main).waitFor()
    await main.click('settings.close')

    const context = {
      workspaceId: 'ws-default',
      chiefAgentId: '',
      sessionId: 'one',
      approved: false,
      triggeringMessage: '',
    }
    // The capability is called directly, so no model has to decide on it first. The connection is
    // named by its platform, not by its id, and a refused key comes back as an outcome with
    // evidence, not as an exception.
    const outcome = await app.call(
      'capabilities',
      'dispatchDescriptor',
      'connection.test',
      { connection: 'github' },
      context,
    )
    expect(outcome).toMatchObject({
      status: 'failed',
      evidence: expect.stringContaining('GitHub refused the key'),
    })

    // A new key keeps the same connection, since agents refer to it.
    await main.click('settings.configure')
    await main.type('settings.toggle-fields', 'ghp_other')
    await main.page.keyboard.press('Enter')
    await expect.poll(() => cards(main).textContent()).toContain('● credentials stored')
    expect(await connections(main)).toHaveLength(1)
  },
)

story('a step that is open behind the settings learns what its account can do', async ({ app }) => {
  const server = await startMcp([{ name: 'read' }])
  server.now.admits = 'anybody'
  await hire(await app.window(), { Juno: 'supervised' })
  const main = await app.window()
  // This function runs in the page and can't see the variables of the test, so the address is
  // handed over as an argument.
  const account = await main.page.evaluate(async mcpServerUrl => {
    const about = {
      platformId: 'custom_mcp',
      platformName: 'Notes',
      platformIcon: '',
      category: 'custom',
    } as const
    const input = { workspaceId: 'ws-default', ...about, authType: 'mcp', alias: 'Notes' } as const
    const added = await window.tavik.platforms.add(input, undefined, { mcpServerUrl })
    return 'credential' in added ? added.credential.id : ''
  }, server.address)
  const stepConfig = { platformCredentialId: account, platformId: 'custom_mcp' }
  await draw(main, 'Notes', [{ name: 'Look', agent: 'Juno', outputType: 'PlatformAction', stepConfig }])
  await main.show('workflows')
  await main.page.getByText('Notes').first().click()
  await main.page.locator('.react-flow__node', { hasText: 'Look' }).click()
  const actions = main.control('workflows.on-change').locator('option')
  // The tool isn't offered yet: the account was added without a check. The step stays open from
  // here on, so the option that appears at the end shows that an open step is updated too.
  await expect.poll(() => actions.count()).toBe(1)

  await main.click('app.openSettings')
  await main.click('settings.connections')
  await main.click(`settings.toggle-mcp-verify-busy.${account}`)
  await expect.poll(() => actions.allTextContents()).toContain('read — Does read')
})
