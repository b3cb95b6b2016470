/*
 * Tests the first run from the outside: it renders the pipeline or FirstRun against a fake
 * window.tavik and works the controls by their registered ids, as getControl finds them. The fakes
 * keep providers and agents in memory, so a test can check what is stored as well as what was
 * called. Before each test the lists are emptied and the global is stubbed anew, and a test
 * overrides single calls for the failure it is about. Most checks look at three things: the alerts
 * on the page, the last reported progress and the calls that reached the fakes.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { FirstRun } from './FirstRun.tsx'
import { resumedPosition } from './nodes.ts'
import { OnboardingPipeline } from './OnboardingPipeline.tsx'

/**
 * Stands in for any call that fails. Its message is what the alerts are expected to repeat.
 */
const refuse = async (): Promise<never> => {
  throw new Error('The disk is full.')
}
/**
 * Creating works but switching is refused unless a test says otherwise, which leaves a workspace
 * that exists and can't be entered yet.
 */
const workspaces = {
  list: async () => ({ activeRoot: '/home/rhea/DuvevOV', workspaces: [] }),
  pickDirectory: vi.fn(async (): Promise<string | null> => '/work'),
  create: vi.fn(async (_parent: string, name: string) => ({ ok: true, entry: { id: 'w2', name } })),
  switch: vi.fn(async (): Promise<object> => ({ ok: false, error: 'A task is running.' })),
}
const providers = {
  stored: [] as { id: string; [field: string]: unknown }[],
  // Gives out a copy, so a list read earlier does not change when a provider is added later.
  list: async () => [...providers.stored],
  hasKey: async () => false,
  test: vi.fn(async (): Promise<object> => ({ available: true })),
  update: vi.fn(async (id: string, patch: object) => {
    providers.stored = providers.stored.map(each => (each.id === id ? { ...each, ...patch } : each))
  }),
  async remove(id: string) {
    providers.stored = providers.stored.filter(each => each.id !== id)
  },
  add: vi.fn(async (config: object, _key?: string) => {
    // The number counts the calls of add, this one included, so a call that was made to fail
    // before uses one up as well.
    const provider = { ...config, id: `p${providers.add.mock.calls.length}` }
    providers.stored.push(provider)
    return provider
  }),
}

const agents = {
  hired: [] as object[],
  list: async () => agents.hired,
  create: vi.fn(async (agent: object) => ({ agent })),
}

// The chief and HR settings can't be read by default, and HR can't be saved either. Tests that
// need them to work replace them.
beforeEach(() => {
  providers.stored = []
  agents.hired = []
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.stubGlobal('tavik', {
    platform: 'darwin',
    workspaces,
    providers,
    auth: { isBiometricUnlockAvailable: async () => ({ available: false }), getUser: async () => null },
    memoryManager: { getConfig: async () => null, saveConfig: async () => ({}) },
    chief: { getConfig: refuse, saveConfig: async () => ({}) },
    hr: { getConfig: refuse, saveConfig: refuse },
    agents,
    control: { diagPermissions: refuse },
    governance: { computerUse: { getEnabled: async () => false } },
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * Starts the pipeline at a given step, as if resumed. The alerts are a function because they
 * change: each call reads the page as it is then.
 */
async function openAt(activeNode: string, completedNodes: string[] = []) {
  const onProgress = vi.fn()
  const { page } = await render(
    <OnboardingPipeline
      initialProgress={{ activeNode, completedNodes }}
      onProgress={onProgress}
      onComplete={vi.fn()}
    />,
  )
  return {
    page,
    onProgress,
    alerts: () => [...page.querySelectorAll('[role=alert]')].map(each => each.textContent),
  }
}
/**
 * Works one control and waits for what it sets off. Rejections are swallowed, since the tests
 * judge a failure by the alerts; an id that is not registered does nothing.
 */
const invoke = (id: string, input?: unknown) =>
  act(async () => void (await Promise.resolve(getControl(`onboarding.${id}`)?.invoke(input)).catch(() => {})))

// With nothing saved the run starts at core. A step that doesn't exist, here “attic”, is dropped
// from the completed ones and replaced by core as the active one, while the order of the others is
// kept.
test.each([
  [null, { activeNode: 'core', completedNodes: [] }],
  [
    { activeNode: 'attic', completedNodes: ['workspace', 'attic', 'core'] },
    { activeNode: 'core', completedNodes: ['workspace', 'core'] },
  ],
  [
    { activeNode: 'memory', completedNodes: ['core'] },
    { activeNode: 'memory', completedNodes: ['core'] },
  ],
])('%j resumes at the steps that there are', (saved, position) => {
  expect(resumedPosition(saved)).toEqual(position)
})

test('a new workspace that can’t be gone to yet is not created again', async () => {
  const { onProgress, alerts } = await openAt('workspace', ['core'])
  await invoke('ctrl')
  expect(alerts()).toEqual(['Name the new workspace first.'])
  await invoke('workspace-name', ' Second ')
  // The user closes the folder dialog without a choice, so nothing may be created.
  workspaces.pickDirectory.mockResolvedValueOnce(null)
  await invoke('ctrl')
  expect(workspaces.create).not.toHaveBeenCalled()

  await invoke('ctrl')
  expect(alerts()).toEqual(['A task is running.'])
  // The progress is stored although the switch was refused, because it has to be written before a
  // switch that may relaunch the application.
  expect(onProgress.mock.lastCall).toEqual(['memory', ['core', 'workspace']])
  workspaces.switch.mockResolvedValueOnce({ ok: true, relaunching: true })
  await invoke('ctrl')
  // One creation but two switches to the same w2: the second try reuses the workspace. The name
  // has also lost the spaces around it.
  expect(workspaces.create.mock.calls).toEqual([['/work', 'Second']])
  expect(workspaces.switch.mock.calls).toEqual([['w2'], ['w2']])
})

test('what can’t be saved is said, and the rest goes on', async () => {
  const { onProgress, alerts } = await openAt('hr')
  await invoke('e-g-aria-clio-nova', 'Aria')
  await invoke('initialize-2')
  // The step counts as done even though its save fails. The alert then appears in the last step.
  expect(onProgress.mock.lastCall).toEqual(['online', ['hr']])
  expect(alerts()).toEqual([expect.stringMatching(/^The HR agent could not be set up: The disk is full\./)])
})

test('a provider whose key can’t be stored goes again, and no vendor gets the key of another', async () => {
  // Fails halfway: the provider is stored before the error comes. The empty list further down
  // shows that the step has removed it again.
  providers.add.mockImplementationOnce(async () => {
    providers.stored.push({ id: 'without a key' })
    throw new Error('The keychain is locked.')
  })
  const { onProgress, alerts } = await openAt('providers')
  await invoke('api-key', 'sk-1')
  await invoke('save')
  expect(alerts()).toEqual(['The keychain is locked.'])
  expect(providers.stored).toEqual([])

  await invoke('vendor', 'ollama')
  expect(alerts()).toEqual([])
  await invoke('save')
  // The key typed before was for the other vendor, so undefined here proves that changing the
  // vendor has dropped it.
  expect(providers.add.mock.lastCall).toEqual([expect.objectContaining({ vendor: 'ollama' }), undefined])
  expect(onProgress.mock.lastCall).toEqual(['security', ['providers']])
})

test('another model of the Ollama that is there takes the place of the old one, if it answers', async () => {
  providers.stored = [{ id: 'local', vendor: 'ollama', defaultModel: 'old', enabled: true }]
  const { onProgress, alerts } = await openAt('providers')
  await invoke('model', 'missing')
  providers.test.mockResolvedValueOnce({ available: false, error: 'It has no model “missing”.' })
  await invoke('save')
  expect(alerts()).toEqual(['It has no model “missing”.'])
  // The model is tried before it is stored, so one that doesn't answer leaves the old one in
  // place.
  expect(providers.stored).toMatchObject([{ defaultModel: 'old' }])
  await invoke('model', 'new')
  await invoke('save')
  // The pattern has one entry and the lengths must match, so this also shows that no second
  // provider was added.
  expect(providers.stored).toMatchObject([{ defaultModel: 'new' }])
  expect(onProgress).toHaveBeenCalledOnce()
})

test('the last step makes one agent, and none where there is one', async () => {
  await openAt('online')
  // Both presses come in the same act, before React can render a disabled button, so the step
  // itself has to ignore the second.
  await act(async () => {
    getControl('onboarding.create-agent')?.invoke()
    getControl('onboarding.create-agent')?.invoke()
  })
  expect(agents.create).toHaveBeenCalledOnce()

  agents.hired = [{ id: 'otto', name: 'Otto', privilegedRoles: [] }]
  const { page } = await openAt('online')
  expect(page.textContent).toContain('Otto is in your workspace already.')
})

test('who leaves while a provider is still connecting has left', async () => {
  // Keeps the connection pending until the test resolves it, after the user has left.
  const added = Promise.withResolvers<never>()
  providers.add.mockReturnValueOnce(added.promise)
  const progress = { activeNode: 'providers', completedNodes: [] }
  const onboarding = {
    getState: async () => ({ firstRun: true, progress }),
    saveProgress: vi.fn(async () => {}),
    complete: vi.fn(async () => true),
  }
  vi.stubGlobal('tavik', { ...window.tavik, onboarding })
  // This onComplete does nothing, so the pipeline stays on the page and the late answer can still
  // reach it.
  await render(<FirstRun onComplete={() => {}} />)
  await invoke('api-key', 'sk-1')
  // Not awaited, unlike in invoke, which would wait for the pending connection and never return.
  await act(async () => void getControl('onboarding.save')?.invoke())
  await invoke('skip-setup-go-to-cockpit')
  // The first press only opens the question; this one answers it.
  await invoke('skip-setup-go-to-cockpit.confirm')
  await act(async () => added.resolve({ id: 'late' } as never))
  expect(onboarding.complete).toHaveBeenCalledOnce()
  expect(onboarding.saveProgress).not.toHaveBeenCalled()
})

// Both steps are ticked off, but only the chief's settings say that it was never set up. It gets
// the flag alone, without any answers, and the memory manager, which has the flag, is not written
// to.
test('what an earlier version has ticked off and never saved is set up, and nothing else', async () => {
  const saveManager = vi.fn(async (_patch: object) => ({}))
  const saveChief = vi.fn(async (_patch: object) => ({}))
  vi.stubGlobal('tavik', {
    ...window.tavik,
    memoryManager: { getConfig: async () => ({ onboardingComplete: true }), saveConfig: saveManager },
    chief: { getConfig: async () => ({ seedAnswers: {}, onboardingComplete: false }), saveConfig: saveChief },
  })
  await openAt('voice', ['core', 'memory', 'chief'])
  expect(saveChief.mock.calls).toEqual([[{ onboardingComplete: true }]])
  expect(saveManager).not.toHaveBeenCalled()
})
