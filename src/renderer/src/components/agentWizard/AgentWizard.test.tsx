/*
 * Drives the rendered wizard through its registered controls and checks what reaches the bridge
 * and what the user is told. Each test calls `open`, which stubs `window.tavik` and renders the
 * wizard at step 1, then walks on with `fill` and `next`. The step that is open matters, since
 * fields are found by control id while their step is shown: `fill` ends at step 2, so three more
 * presses lead to the applications and four to the last step, where Save is. Assertions look at
 * the arguments of the bridge's mocks, the alert's text and the state that a control reads out.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import type { Agent, AppLibraryEntry, ListedCredential } from '../../../../contract/index.ts'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { AgentWizard } from './AgentWizard.tsx'

vi.spyOn(console, 'warn').mockReturnValue()
/**
 * Kept in a variable because the test of a failed hire checks what was logged. It is shared by the
 * whole module and not cleared between tests, so count its calls with care.
 */
const logged = vi.spyOn(console, 'error').mockReturnValue()
// Takes the stubbed bridge away again, so that one test's answers can't reach the next.
afterEach(() => vi.unstubAllGlobals())

/**
 * The name is the id in capitals, so "sketch" shows up as "SKETCH" on the page and can be told
 * from a name that another call returns.
 */
const libraryApp = (id: string): AppLibraryEntry => ({
  id,
  name: id.toUpperCase(),
  category: 'design',
  bundleId: `com.${id}`,
  icon: '🎨',
  description: '',
  capabilities: { read: [], partial: [], full: [] },
})
/**
 * Matches no library entry by bundle id, so it is stored as a custom application with "com.ledger"
 * as its appId too.
 */
const ledger = { name: 'Ledger', bundleId: 'com.ledger' }
const shop = { id: 'c1', alias: 'Our shop', platformId: 'shop', platformName: 'Shop' } as ListedCredential

/**
 * Deliberately has values that the wizard doesn't offer: the icon, the colour and the tone are not
 * among its choices, the department field refuses "Lamps", and the provider "gone" is not in the
 * empty list that `open` passes.
 */
const mira: Agent = {
  id: 'mira',
  workspaceId: 'ws-default',
  name: 'Mira',
  icon: '🔭',
  color: '#123456',
  role: {
    jobTitle: 'Analyst',
    department: 'lamps',
    primaryResponsibility: 'Reads.',
    expertiseTags: ['a', 'b'],
  },
  profile: { tone: 'dry', outputFormat: 'prose', workStyle: 'Slow.', systemPromptOverride: 'You read.' },
  aiPermissions: { allowedTools: ['web_search'], allowedProviderIds: ['gone'], maxTokensPerTask: 9000 },
  appPermissions: [],
  webPlatformPermissions: [],
  systemPrompt: 'You read.',
  status: 'idle',
  meta: { tasksCompleted: 0, totalTokensUsed: 0, lastActiveAt: null, createdAt: '', updatedAt: '' },
  privilegedRoles: [],
}

/**
 * Whatever is passed besides `initial` replaces a bridge object as a whole, since the spread is
 * shallow. A test that passes `apps` must therefore give both `scan` and `library`, and one that
 * passes `agents` with `update` has no `create`.
 */
async function open({ initial, ...own }: { initial?: Agent; [bridge: string]: object | undefined } = {}) {
  // Echoes what it was given, so a hire succeeds unless a test brings its own `agents`.
  const create = vi.fn(async (agent: object) => ({ ok: true, agent }))
  vi.stubGlobal('tavik', {
    agents: { create },
    apps: { scan: async () => [], library: async () => [libraryApp('figma'), libraryApp('sketch')] },
    platforms: { list: async () => [shop] },
    ...own,
  })
  const onDone = vi.fn()
  const onChanged = vi.fn()
  const { page } = await render(
    <AgentWizard
      initial={initial}
      providers={[]}
      workspaceId="ws"
      onDone={onDone}
      onCancel={() => {}}
      onChanged={onChanged}
    />,
  )
  return {
    page,
    onDone,
    onChanged,
    create,
    // A function, so that the page is searched at the time of the call. Null means that no alert
    // is there, as opposed to an empty one.
    alert: () => page.querySelector('[role=alert]')?.textContent ?? null,
  }
}

/**
 * If no control has this id, nothing happens and nothing fails here. A wrong id shows only in a
 * later assertion.
 */
const invoke = (id: string, input?: unknown) => act(async () => getControl(id)?.invoke(input))
/**
 * Expects the control's promise to reject. The sentence may be just a part of the message.
 */
const refused = (id: string, sentence: string, input?: unknown) =>
  act(() => expect(getControl(id)?.invoke(input)).rejects.toThrow(sentence))
/**
 * Presses one after another, each in its own `act`. The handler sets `step + 1` from the render it
 * belongs to, so presses within one render would advance by one step in total.
 */
const next = async (times: number) => {
  for (let pressed = 0; pressed < times; pressed++) await invoke('wizard.agent.next')
}
/**
 * Gives the two required fields and stops at step 2. The blanks around the values are there to
 * show that they are trimmed on saving, not while typing.
 */
async function fill() {
  await invoke('wizard.agent.name', ' Otto ')
  await next(1)
  await invoke('wizard.agent.jobTitle', 'Copywriter ')
}

test('a step that lacks something keeps the user, and tells the chief too', async () => {
  const { alert } = await open()
  // Blanks pass for a missing name, because the check trims first.
  await invoke('wizard.agent.name', '   ')
  await refused('wizard.agent.next', 'Agent name is required')
  expect(alert()).toBe('Agent name is required')
  await invoke('wizard.agent.name', 'Otto')
  await next(1)
  expect(alert()).toBeNull()
  await refused('wizard.agent.next', 'Job title is required')
  // A step ahead can't be reached through the header. The job title's control is still there
  // afterwards, which shows that step 2 stayed open.
  await invoke('settings.wizardStep.6')
  expect(getControl('wizard.agent.jobTitle')).toBeDefined()
  await refused('wizard.agent.department', 'Choose one of these departments', 'Lamps')
  // The label is accepted as well as the value, and the value "research" is what the record gets.
  await invoke('wizard.agent.department', 'Research')
  expect(getControl('wizard.agent.department')?.readState()).toMatchObject({ value: 'research' })
})

test('arrow keys choose among the icons, which are one stop of the Tab key', async () => {
  const { page } = await open()
  const icons = page.querySelector<HTMLElement>('[aria-label=Icon] [role=radiogroup]')
  // Reads the icons with tabindex 0. A single entry in the result proves that the group is one
  // stop and that the stop moves along with the choice.
  const stops = () => [...(icons?.querySelectorAll('[tabindex="0"]') ?? [])].map(icon => icon.textContent)
  const press = (key: string) =>
    act(async () =>
      document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })),
    )
  icons?.querySelector<HTMLElement>('[tabindex="0"]')?.focus()
  await press('ArrowRight')
  // Right goes from index 0 to 1, and down goes on by a row of ten to index 11, the rocket.
  await press('ArrowDown')
  expect(stops()).toEqual(['🚀'])
  expect(document.activeElement?.textContent).toBe('🚀')
})

test('what is stored is tidy, and the same when saved before the applications are listed', async () => {
  // Never settles, so saving happens while the scan is still under way. The library alone must be
  // enough for Figma's entry.
  const scan = () => new Promise(() => {})
  const library = async () => [libraryApp('figma')]
  const { onDone, create } = await open({ apps: { scan, library } })
  await fill()
  // Splitting at the commas gives four parts, two of them blank. Those are dropped, which leaves
  // "research" and "synthesis".
  await invoke('settings.expertise-tags', ' research, ,synthesis ,')
  await next(1)
  // A prompt of blanks counts as none, so the expected profile has no `systemPromptOverride`.
  await invoke('settings.leave-blank-to-auto-generate-from-', '  ')
  await next(3)
  await invoke('wizard.agent.save')
  expect(create).toHaveBeenCalledWith({
    workspaceId: 'ws',
    name: 'Otto',
    icon: '🤖',
    color: '#6366f1',
    role: {
      jobTitle: 'Copywriter',
      department: 'intelligence',
      primaryResponsibility: '',
      expertiseTags: ['research', 'synthesis'],
    },
    profile: { tone: 'professional', outputFormat: 'structured', workStyle: '' },
    aiPermissions: { allowedTools: [], allowedProviderIds: [], maxTokensPerTask: 2000 },
    appPermissions: [
      expect.objectContaining({ appId: 'figma', accessLevel: 'none', requiresApproval: true }),
    ],
    webPlatformPermissions: [],
    systemPrompt: '',
  })
  expect(onDone).toHaveBeenCalledTimes(1)
})

// The first call rejects and the second succeeds, with no step or field touched in between. Equal
// arguments show that the record survived the failure.
test('a failed hire keeps everything for another try', async () => {
  const create = vi
    .fn()
    .mockRejectedValueOnce(new Error('disk full'))
    .mockResolvedValue({ ok: true, agent: mira })
  const { alert, onDone } = await open({ agents: { create } })
  await fill()
  await next(4)
  await refused('wizard.agent.save', 'so it was not created')
  expect(alert()).toContain('Try again')
  expect(logged).toHaveBeenCalledWith('[UI] Agent save failed:', 'disk full')
  await invoke('wizard.agent.save')
  expect(create.mock.calls[1]).toEqual(create.mock.calls[0])
  // The parent gets the agent that the bridge returned, not the record that was sent.
  expect(onDone.mock.calls).toEqual([[mira]])
})

test('an edit keeps what the wizard does not offer, and fails when its agent has gone', async () => {
  // Null is the bridge's answer for an agent that isn't there any more. It must not pass for
  // success.
  const update = vi.fn(async () => null)
  const { alert, onDone } = await open({ initial: mira, agents: { update } })
  await next(5)
  await refused('wizard.agent.save', 'no longer exists')
  expect(alert()).toContain('no longer exists')
  expect(onDone).not.toHaveBeenCalled()
  const { name, icon, color, role, profile, aiPermissions } = mira
  // `systemPrompt` is sent empty although the agent had one, while the user's own prompt stays in
  // the profile.
  expect(update).toHaveBeenCalledWith(
    'mira',
    expect.objectContaining({ name, icon, color, role, profile, aiPermissions, systemPrompt: '' }),
  )
})

test('access to applications and connections is stored as it was chosen', async () => {
  const registerManual = vi.fn(async (): Promise<object> => ledger)
  // The empty bundle id makes the wizard fall back on the library's, hence "com.sketch" below.
  const locate = async () => ({ appName: 'Sketch', bundleId: '', path: '/Sketch.app' })
  const library = async () => [libraryApp('figma'), libraryApp('sketch')]
  const { page, alert, create } = await open({
    apps: { scan: async () => [], library, registerManual, locate },
  })
  await fill()
  await next(3)
  await invoke('settings.app-access.figma', 'full')
  await invoke('settings.app-approval', false)
  await invoke('settings.locate')
  expect(page.textContent).toContain('SKETCH● Installed')
  // The first registration adds Ledger. The second gets the same bundle id back and is refused, so
  // the list holds it once.
  await invoke('settings.register-app')
  await refused('settings.register-app', 'Ledger is already in the list.')
  expect(alert()).toContain('Ledger is already in the list.')
  // Here the bridge resolves with an error instead of rejecting, and the control must still fail.
  registerManual.mockResolvedValue({ error: 'Not a .app bundle' })
  await refused('settings.register-app', 'Could not register app: Not a .app bundle')

  await next(1)
  await invoke('settings.web-access.c1', 'admin')
  // Choosing "none" removes the connection's entry. The next choice, given by its label, adds a
  // new one, with approval required again.
  await invoke('settings.web-access.c1', 'none')
  await invoke('settings.web-access.c1', 'Read + write')
  await invoke('wizard.agent.save')
  expect(create.mock.calls[0]?.[0]).toMatchObject({
    appPermissions: [
      { appId: 'figma', accessLevel: 'full', requiresApproval: false },
      { appId: 'sketch', bundleId: 'com.sketch', accessLevel: 'read' },
      { appId: 'com.ledger', appName: 'Ledger', appCategory: 'custom', accessLevel: 'partial' },
    ],
    webPlatformPermissions: [{ credentialId: 'c1', accessLevel: 'write', requiresApproval: true }],
  })
})

test('access is stored for the application as it is installed', async () => {
  // Same library entry, but another bundle id than the library's "com.figma". The installed one
  // must be stored.
  const own = {
    name: 'Figma',
    bundleId: 'org.other.figma',
    path: '/Figma.app',
    libraryMatch: libraryApp('figma'),
  }
  const { create } = await open({
    apps: {
      scan: async () => [own],
      library: async () => [libraryApp('figma')],
      registerManual: async () => own,
    },
  })
  await fill()
  await next(3)
  await refused('settings.register-app', 'Figma is already in the list.')
  await invoke('settings.app-access.figma', 'read')
  await next(1)
  await invoke('wizard.agent.save')
  expect(create.mock.calls[0]?.[0]).toMatchObject({
    appPermissions: [{ appId: 'figma', bundleId: 'org.other.figma', accessLevel: 'read' }],
  })
})

test('a choice by click is a change, until it is taken back', async () => {
  // Starts from a colour that the wizard offers, since Mira's own could not be chosen again by a
  // click.
  const { onChanged } = await open({ initial: { ...mira, color: '#22c55e' } })
  await invoke('settings.wizardColor.#ef4444')
  expect(onChanged.mock.lastCall).toEqual([true])
  await invoke('settings.wizardColor.#22c55e')
  // The record is compared by value with the one at the start, so returning to the first colour
  // counts as unchanged.
  expect(onChanged.mock.lastCall).toEqual([false])
})

test('a provider that was removed stays chosen until the user takes it out', async () => {
  const { page } = await open({ initial: mira })
  await next(3)
  expect(page.textContent).toContain('A provider that was removed')
  expect(page.textContent).toContain('The agent can’t work until')
  // Unticks the removed provider, after which its row has no reason to be shown.
  await invoke('settings.on-change', false)
  expect(page.textContent).not.toContain('A provider that was removed')
})

test('a model’s late answer replaces nothing that was written since', async () => {
  const late = Promise.withResolvers<object>()
  const { alert } = await open({ ai: { enhance: () => late.promise } })
  await fill()
  // The answer is still pending, so waiting for this call would block the test. Its possible
  // rejection is swallowed here, as the alert is what gets checked.
  await act(async () => {
    Promise.resolve(getControl('settings.on-click')?.invoke()).catch(() => {})
  })
  // Leaving the step and coming back must not make the late answer welcome again.
  await next(1)
  await invoke('settings.back')
  await invoke('settings.expertise-tags', 'my own')
  await act(async () => late.resolve({ success: true, value: 'lamps, light' }))
  expect(getControl('settings.expertise-tags')?.readState()).toBe('my own')
  expect(alert()).toBe('You went on writing, so your text is as you left it.')
})

test('a model that does not answer leaves the text alone', async () => {
  const enhance = vi.fn(async (): Promise<object> => ({ success: false, error: 'No provider is ready.' }))
  const { alert } = await open({ ai: { enhance } })
  await fill()
  await invoke('settings.expertise-tags', 'mine')
  await refused('settings.on-click', 'No provider is ready.')
  expect(alert()).toBe('No provider is ready.')
  enhance.mockResolvedValue({ success: true, value: 'lamps, light' })
  await invoke('settings.on-click')
  // "mine" as the current text shows that the refusal before left the field as it was. The job
  // title still has its blank, since trimming waits until saving.
  expect(enhance).toHaveBeenLastCalledWith('expertiseTags', 'mine', {
    jobTitle: 'Copywriter ',
    department: 'intelligence',
    allowedProviderIds: [],
  })
  expect(getControl('settings.expertise-tags')?.readState()).toBe('lamps, light')
})
