import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type {
  ListedCredential,
  PlatformCatalogEntry,
  ValidityChange,
} from '../../../../../../contract/index.ts'
import { getControl } from '../../../../../shared/index.ts'
import { render } from '../../../../../shared/testing.tsx'
import { RecordsContext, useSharedRecords } from '../../../records/useRecords.ts'
import { KeepState } from '../../kept.tsx'
import { ConnectionsTab } from './ConnectionsTab.tsx'

/**
 * Builds a connection from an id and what differs. hasServer follows from the type, so it is true
 * for "mcp", but a value in more wins because it is spread last.
 */
const connection = (id: string, more: Partial<ListedCredential> = {}): ListedCredential => ({
  id,
  workspaceId: 'ws-default',
  platformId: id,
  platformName: id,
  platformIcon: '🔗',
  category: 'custom',
  authType: 'api_key',
  alias: id,
  mcpServerUrl: null,
  customBaseUrl: null,
  hasCredentials: true,
  isValid: null,
  mcpVerified: false,
  mcpVerifiedAt: null,
  createdAt: '2026-03-01T10:00:00.000Z',
  lastTestedAt: null,
  grantedScopes: '',
  hasServer: more.authType === 'mcp',
  ...more,
})

/**
 * The only catalog entry by default. Some tests spread it to make a service of another kind.
 */
const suite: PlatformCatalogEntry = {
  id: 'suite',
  name: 'Suite',
  category: 'productivity',
  icon: '🔷',
  track: 'B',
  description: '',
  website: 'https://suite.example',
  primaryAuthType: 'oauth2',
  supportedAuthTypes: ['oauth2'],
  isSuite: true,
  hasMCP: false,
  capabilities: { read: [], write: [], admin: [] },
}

/**
 * Has to be set before the page opens, as list reads it at each call.
 */
let stored: ListedCredential[]
/**
 * Set once the page subscribes, so it can be called only after open.
 */
let push: (change: ValidityChange) => void
/**
 * Shared by the tests, and the setup below doesn't reset its mocks. Tests therefore prefer answers
 * that hold once, and look at the last call instead of the number of calls.
 */
const platforms = {
  catalog: async () => [suite],
  list: async () => stored,
  connectOAuth: vi.fn(),
  setCredentials: vi.fn(async () => ({ success: true })),
  add: vi.fn(async () => ({ success: true, credential: connection('new') })),
  mcpListEndpoints: async () => [],
  mcpVerify: vi.fn(),
  mcpOAuthStart: vi.fn(),
  // Keeps the listener, so that a test can play the part of a check in the background. It returns
  // a function because a subscription is ended by calling one.
  onValidityChanged(listener: typeof push) {
    push = listener
    return () => {}
  },
}

// Builds a new tavik object for each test, so whatever a test assigns to it is gone in the next.
beforeEach(() => {
  // Answers yes to whatever media query is asked, and never reports a change.
  vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {}, removeEventListener() {} }))
  vi.stubGlobal('tavik', {
    platforms,
    webSearch: { status: async () => ({ selectedId: null, providers: [] }) },
    voice: { getConfig: async () => ({ voiceProviderId: '' }) },
  })
})
afterEach(() => vi.unstubAllGlobals())

/**
 * Supplies the contexts that the tab and its parts read: the shared records and the kept state.
 */
const Page = () => (
  <RecordsContext value={useSharedRecords()}>
    <KeepState>
      <ConnectionsTab />
    </KeepState>
  </RecordsContext>
)
const open = () => render(<Page />)
/**
 * Waits within act until the action and the updates it causes are done. An id that doesn't exist
 * is passed over in silence, so a test has to check the outcome.
 */
const press = (id: string) => act(async () => getControl(id)?.invoke())
/**
 * Expects the action to reject with the reason. Unlike press, it fails if the control is missing,
 * since there is no promise to look at.
 */
const refused = (id: string, reason: string) =>
  act(() => expect(getControl(id)?.invoke()).rejects.toThrow(reason))
/**
 * Gives the text to the control itself, without going through events of the keyboard.
 */
const enter = (id: string, text: string) => act(async () => getControl(id)?.invoke(text))

test('a connection that fails in the background says why, and when it last did', async () => {
  stored = [connection('github', { isValid: true })]
  const { page } = await open()
  const card = () => page.querySelector('li')?.textContent
  expect(card()).toContain('✓ connected')

  // Changed before the push, because the time of the failure comes from the list while the reason
  // comes from the push.
  stored = [connection('github', { isValid: false, lastTestedAt: '2020-03-04T09:05:00.000Z' })]
  await act(async () => push({ credId: 'github', isValid: false, error: 'GitHub refused the key.' }))
  expect(card()).toMatch(/⚠ connection failed.*GitHub refused the key\..*last failed at .*2020/)

  // A later success removes the reason but keeps the time of the failure, so that a connection
  // failing now and then is noticed. The time goes only when the user dismisses it.
  stored = [connection('github', { isValid: true, lastTestedAt: '2020-03-05T09:05:00.000Z' })]
  await act(async () => push({ credId: 'github', isValid: true }))
  expect(card()).toMatch(/✓ connected.*last failed at/)
  expect(card()).not.toContain('refused')
  await press('settings.dismiss')
  expect(card()).not.toContain('last failed at')
})

test('after another sign-in has worked, the earlier failure is gone', async () => {
  const failed = { isValid: false, lastTestedAt: '2020-03-04T09:05:00.000Z' }
  stored = [connection('suite', { authType: 'oauth2', ...failed })]
  const reauthorizeOAuth = async () => {
    stored = [connection('suite', { authType: 'oauth2', isValid: true })]
    return { success: true, userEmail: 'ann@example.com' }
  }
  // Answers late with what was stored when it was asked. A page that didn't wait for the new list
  // would still show the old failure at the end.
  const list = async () => {
    const now = stored
    await new Promise(resolve => setTimeout(resolve, 20))
    return now
  }
  Object.assign(window.tavik, { platforms: { ...platforms, list, reauthorizeOAuth } })
  const { page } = await open()
  // Polls, since the delayed list may arrive only after the page has opened.
  await expect.poll(() => page.textContent).toContain('last failed at')
  await press('settings.sign-in-again.suite')
  // Checked without polling: the sign-in must not count as finished before the new list is there.
  expect(page.textContent).toContain('Signed in as ann@example.com')
  expect(page.textContent).not.toContain('last failed at')
})

test('a press beside the dialog closes it only if nothing was typed there', async () => {
  stored = []
  await open()
  // Clicks the element directly inside the dialog's layer, which stands for the area beside the
  // dialog.
  const pressBeside = () =>
    act(async () => document.querySelector<HTMLElement>('[data-layer=dialog] > *')?.click())
  // The dialog is open if either its list of services or the form of one is there.
  const isOpen = () =>
    getControl('settings.selected') !== undefined || getControl('settings.alias') !== undefined
  await press('settings.add-platform')
  await pressBeside()
  expect(isOpen()).toBe(false)

  await press('settings.add-platform')
  await press('settings.selected')
  const secret = getControl('settings.toggle-cred-fields-3')?.getEl() as HTMLInputElement
  // React keeps track of values set on an input and would ignore the event if the value were
  // assigned directly. Calling the prototype's setter gets round that, so the change looks like
  // typing.
  await act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(secret, 'shown once')
    secret.dispatchEvent(new Event('input', { bubbles: true }))
  })
  await pressBeside()
  // Submitting the form in between must not make the dialog forget that something was typed.
  await act(async () => secret.form?.requestSubmit())
  await pressBeside()
  expect(isOpen()).toBe(true)
  expect(secret.value).toBe('shown once')
})

test('a connection goes only once its user has read what goes with it', async () => {
  stored = [connection('github')]
  const remove = vi.fn(async () => true)
  // Three sources are asked what depends on the connection: a workflow, the chief's learning and a
  // task. The learning has nothing to report here, so the texts below come from the other two.
  Object.assign(window.tavik, {
    platforms: { ...platforms, remove },
    workflows: { listNeeding: async () => ['Sort the issues'] },
    education: { listWork: async () => [] },
    tasks: { list: async () => [{ text: 'Close the old ones', meta: {} }] },
  })
  await open()
  await press('settings.remove-2.github')
  for (const words of [
    'Its keys are deleted',
    'without github: “Close the old ones”',
    'needs github: “Sort the',
  ])
    expect(document.body.textContent).toContain(words)
  // The first press only opens the question. Nothing may be removed until the second one confirms
  // it.
  expect(remove).not.toHaveBeenCalled()
  await press('settings.remove-2.github.confirm')
  expect(remove).toHaveBeenCalledWith('github')
})

test('what was typed for another type of connection is not sent, and an address is not read back', async () => {
  stored = []
  await open()
  await press('settings.add-platform')
  await press('settings.selected')
  await enter('settings.alias', 'Our CRM')
  // Typed while the form still has its first type. The switch to "mcp" hides the field but leaves
  // the value in the form's state.
  await enter('settings.toggle-cred-fields-3', 'a-key')
  await enter('settings.auth-type', 'mcp')
  await enter('settings.mcp-url', 'https://mcp.example/t0ken')
  // An address can hold a token, as this one does, so the control gives null for its state.
  expect(getControl('settings.mcp-url')?.readState()).toBeNull()
  await press('settings.save')
  // The key is missing in both places where it could be: the single key is undefined and the
  // object of credentials is empty.
  expect(platforms.add.mock.lastCall).toEqual([
    expect.objectContaining({ alias: 'Our CRM', authType: 'mcp', mcpServerUrl: 'https://mcp.example/t0ken' }),
    undefined,
    {},
  ])
})

test('a second connection without a label of its own gets a number', async () => {
  stored = [connection('notion', { alias: 'Notion' })]
  // Not a suite, so picking it opens the form with a label instead of the one for an OAuth client.
  const notion = { ...suite, id: 'notion', name: 'Notion', isSuite: false } as const
  Object.assign(window.tavik, { platforms: { ...platforms, catalog: async () => [notion] } })
  await open()
  await press('settings.add-platform')
  // Finds the rows by the start of their control id and then by their text, so the test doesn't
  // depend on the rest of the id.
  const rows = [...document.querySelectorAll<HTMLElement>('[data-tvk-control^="settings.selected"]')]
  await act(async () => rows.find(row => row.textContent?.includes('Notion'))?.click())
  await press('settings.save')
  // The label was left as "Notion", which is taken, so the numbering starts at 2.
  expect(platforms.add).toHaveBeenLastCalledWith(
    expect.objectContaining({ alias: 'Notion 2' }),
    undefined,
    {},
  )
})

test('what an MCP server has said of old credentials goes with them', async () => {
  stored = [connection('tools', { platformId: 'custom_platform', authType: 'mcp' })]
  const { page } = await open()
  // Holds for one call only, so a check after the new credentials doesn't get this refusal again.
  platforms.mcpVerify.mockResolvedValueOnce({ ok: false, error: 'The key was refused.' })
  await refused('settings.toggle-mcp-verify-busy.tools', 'The key was refused.')
  const card = () => page.querySelector('li')?.textContent
  expect(card()).toContain('refused')
  await press('settings.configure')
  await enter('settings.toggle-fields.mcpApiKey', 'another')
  await press('settings.save-2')
  // The message was about the old key and says nothing of the new one.
  expect(card()).not.toContain('refused')
})

test('the buttons that a refusal names are there, though the key works elsewhere and each product is allowed', async () => {
  // The granted scope "Mail.Read" falls under "Mail.", so the one product is allowed and none is
  // missing. The button to sign in again has to be there all the same.
  const entry = { ...suite, suiteApps: ['Mail'], scopeProductMap: { 'Mail.': 'Mail' } }
  Object.assign(window.tavik, { platforms: { ...platforms, catalog: async () => [entry] } })
  stored = [
    connection('notion', { isValid: true, hasServer: true }),
    connection('suite', { authType: 'oauth2', isValid: true, grantedScopes: 'Mail.Read' }),
  ]
  await open()
  expect(getControl('settings.sign-in-again.suite')).toBeDefined()
  // A key that works hides "Configure" at first. It appears once the server's refusal tells the
  // user to use it.
  expect(getControl('settings.configure')).toBeUndefined()
  platforms.mcpVerify.mockResolvedValueOnce({ ok: false, error: 'Enter one under “Configure”.' })
  await refused('settings.toggle-mcp-verify-busy.notion', 'Configure')
  expect(getControl('settings.configure')).toBeDefined()
})

test('a service without a known server takes the address of its own, and asks it at once', async () => {
  stored = [connection('linear')]
  const { page } = await open()
  // The spaces around the address check that it is trimmed before it is sent.
  await enter('settings.server-address.linear', ' https://mcp.linear.example ')
  // Stores the verified connection before answering, as the page takes the tick from the list and
  // the number of tools from the answer.
  platforms.mcpVerify.mockImplementationOnce(async () => {
    stored = [connection('linear', { hasServer: true, mcpVerified: true })]
    return { ok: true, toolCount: 23 }
  })
  await press('settings.save-server.linear')
  expect(platforms.setCredentials).toHaveBeenLastCalledWith('linear', {
    authType: 'api_key',
    mcpServerUrl: 'https://mcp.linear.example',
  })
  expect(page.textContent).toContain('MCP ✓ 23 tools')
  // With a server in place there is nothing left to ask for, so the field is gone.
  expect(getControl('settings.server-address.linear')).toBeUndefined()
})

test('a late answer of a former address says nothing of the new one', async () => {
  stored = [connection('own', { authType: 'mcp' })]
  const { page } = await open()
  // One promise serves the check of the server and the test of the connection, so both stay open
  // until the test resolves it.
  const { promise, resolve } = Promise.withResolvers<object>()
  const test = vi.fn(() => promise)
  Object.assign(window.tavik, { platforms: { ...platforms, test } })
  // The first check hangs on the old address; the second, after the new address was saved, answers
  // at once.
  platforms.mcpVerify.mockReturnValueOnce(promise).mockImplementationOnce(async () => {
    stored = [connection('own', { authType: 'mcp', mcpVerified: true })]
    return { ok: true, toolCount: 23 }
  })
  const late: unknown[] = []
  for (const id of ['settings.toggle-mcp-verify-busy.own', 'settings.test.own']) {
    // The expectation is stored and not awaited, because act would otherwise wait for a promise
    // that is resolved only further down. Attaching it now also means that the later rejection is
    // handled.
    await act(async () => void late.push(expect(getControl(id)?.invoke()).rejects.toThrow('old.example')))
  }
  await press('settings.change-server.own')
  await enter('settings.server-address.own', 'https://right.example')
  await press('settings.save-server.own')
  // Carries both ok and success, since the same object answers two different requests.
  await act(async () => resolve({ ok: false, success: false, error: 'old.example did not answer.' }))
  await Promise.all(late)
  expect(page.textContent).toContain('MCP ✓ 23 tools')
  // The outdated answers must leave no message, and the test of the connection must not look as if
  // it were still running.
  expect(page.textContent).not.toMatch(/old\.example|Testing…/)
})

test('a sign-in that ends late leaves the dialog alone that its user has opened since', async () => {
  stored = []
  const { promise, resolve } = Promise.withResolvers()
  // Leaves the sign-in open until the test resolves it, as if the user were still in the browser.
  platforms.connectOAuth.mockReturnValueOnce(promise)
  await open()
  await press('settings.add-platform')
  await press('settings.selected-2.suite')
  await enter('settings.toggle-cred-fields', 'id')
  await enter('settings.toggle-cred-fields-2', 'secret')
  // Not awaited, because the action ends only with the sign-in.
  await act(async () => void getControl('settings.save')?.invoke())
  // Closes the dialog while the request is still open. The next presses open another form in its
  // place.
  await act(async () =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })),
  )
  await press('settings.add-platform')
  await press('settings.selected')
  await enter('settings.alias', 'Our CRM')
  await act(async () => resolve({ success: true, credential: connection('suite') }))
  // Had the late success closed the dialog, the label would be gone with its form.
  expect(getControl('settings.alias')?.readState()).toBe('Our CRM')
})

test('a server that asks for a sign-in gets one, with a client of the user’s if it must be', async () => {
  stored = [connection('tools', { authType: 'mcp' })]
  const { page } = await open()
  // Holds for repeated calls, so a further check would ask for a sign-in again.
  platforms.mcpVerify.mockResolvedValue({ ok: false, needsOAuth: true, error: 'OAuth setup required' })
  await refused('settings.toggle-mcp-verify-busy.tools', 'OAuth setup required')
  // The server can't register a client by itself, so the page has to ask for one. It shows only
  // the host of the authorization endpoint, so that the user knows where to register.
  platforms.mcpOAuthStart.mockResolvedValueOnce({
    ok: false,
    needsManualReg: true,
    authServerMetadata: { authorizationEndpoint: 'https://login.example/authorize' },
    error: 'Manual',
  })
  await refused('settings.toggle-mcp-verify-busy-2.tools', 'Manual')
  expect(page.textContent).toContain('The server is login.example')
  await enter('settings.client-id', 'mine')
  platforms.mcpOAuthStart.mockImplementationOnce(async () => {
    stored = [connection('tools', { authType: 'mcp', mcpVerified: true })]
    return { ok: true, toolCount: 12 }
  })
  await press('settings.toggle-mcp-verify-busy-3.tools')
  // Only the client ID is passed, as no secret was entered.
  expect(platforms.mcpOAuthStart).toHaveBeenLastCalledWith('tools', { clientId: 'mine' })
  expect(page.textContent).toContain('MCP ✓ 12 tools')
  // Once the server is verified, the client's form and the button to sign in have to go.
  expect(getControl('settings.client-id')).toBeUndefined()
  expect(getControl('settings.toggle-mcp-verify-busy-2.tools')).toBeUndefined()
})

test('a search key that is refused changes nothing, and stays with its vendor', async () => {
  stored = []
  const provider = (id: string, hasKey: boolean) => ({ id, label: id, keyUrl: `https://${id}`, hasKey })
  // Both are changed by the mocks below, and status reads them at each call, much like stored
  // above.
  let selectedId = 'brave'
  let providers = [provider('brave', true), provider('tavily', false)]
  // The cast to object lets a later answer have another shape, without an error.
  const setKey = vi.fn(async () => ({ success: false, error: 'The key was rejected.' }) as object)
  const webSearch = {
    status: async () => ({ selectedId, providers }),
    select: async (id: string) => {
      selectedId = id
      return { success: true }
    },
    setKey,
  }
  vi.stubGlobal('tavik', { ...window.tavik, webSearch })
  const { page } = await open()
  // This service has no key, so picking it only shows its field. The card goes on naming "brave"
  // as the one at work.
  await enter('settings.websearch-provider', 'tavily')
  await enter('settings.websearch-key', ' tvly-old ')
  const field = getControl('settings.websearch-key')?.getEl() as HTMLInputElement
  // Focused first, because the selection checked below belongs to the field the user was in.
  field.focus()
  await refused('settings.websearch-save', 'The key was rejected.')
  // After a refusal the whole key is selected, so typing replaces it.
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, field.value.length])
  const card = () => page.querySelector('[aria-label="Web Search"]')?.textContent
  expect(card()).toMatch(/✓ brave — Chief can search.*The key was rejected\./)

  // Takes the key away from "brave" as well, so that going back to it at the end shows a key field
  // that can be checked.
  setKey.mockImplementationOnce(async () => {
    selectedId = 'tavily'
    providers = [provider('brave', false), provider('tavily', true)]
    return { success: true }
  })
  await press('settings.websearch-save')
  // The spaces that were typed around the key aren't sent.
  expect(setKey).toHaveBeenLastCalledWith('tavily', 'tvly-old')
  expect(card()).toContain('✓ tavily — Chief can search')
  expect(card()).not.toContain('rejected')
  await enter('settings.websearch-provider', 'brave')
  // Neither the key saved for "tavily" nor the refused attempt may turn up in the field of the
  // other service.
  expect(page.querySelector<HTMLInputElement>('[type=password]')?.value).toBe('')
})
