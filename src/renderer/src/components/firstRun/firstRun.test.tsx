import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { resumed } from './nodes.ts'
import { OnboardingPipeline } from './OnboardingPipeline.tsx'

const refuse = async (): Promise<never> => {
  throw new Error('The disk is full.')
}
const workspaces = {
  list: async () => ({ activeRoot: '/home/rhea/DuvevOV', workspaces: [] }),
  pickDirectory: vi.fn(async (): Promise<string | null> => '/work'),
  create: vi.fn(async (_parent: string, name: string) => ({ ok: true, entry: { id: 'w2', name } })),
  switch: vi.fn(async (): Promise<object> => ({ ok: false, error: 'A task is running.' })),
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.stubGlobal('tavik', {
    platform: 'darwin',
    workspaces,
    auth: { isBiometricUnlockAvailable: async () => ({ available: false }), getUser: async () => null },
    memoryManager: { getConfig: async () => null, saveConfig: refuse },
    chief: { getConfig: refuse, saveConfig: async () => ({}) },
    hr: { getConfig: refuse, saveConfig: async () => ({}) },
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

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
    onProgress,
    alerts: () => [...page.querySelectorAll('[role=alert]')].map(each => each.textContent),
  }
}
const invoke = (id: string, input?: unknown) =>
  act(async () => void (await Promise.resolve(getControl(`onboarding.${id}`)?.invoke(input)).catch(() => {})))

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
  expect(resumed(saved)).toEqual(position)
})

test('a new workspace that can’t be gone to yet is not created again', async () => {
  const { onProgress, alerts } = await openAt('workspace', ['core'])
  await invoke('ctrl')
  expect(alerts()).toEqual(['Name the new workspace first.'])
  await invoke('workspace-name', ' Second ')
  workspaces.pickDirectory.mockResolvedValueOnce(null)
  await invoke('ctrl')
  expect(workspaces.create).not.toHaveBeenCalled()

  await invoke('ctrl')
  expect(alerts()).toEqual(['A task is running.'])
  expect(onProgress.mock.lastCall).toEqual(['memory', ['core', 'workspace']])
  workspaces.switch.mockResolvedValueOnce({ ok: true, relaunching: true })
  await invoke('ctrl')
  expect(workspaces.create.mock.calls).toEqual([['/work', 'Second']])
  expect(workspaces.switch.mock.calls).toEqual([['w2'], ['w2']])
})

test('what can’t be saved is said, and the rest goes on', async () => {
  const { onProgress, alerts } = await openAt('hr')
  await invoke('e-g-aria-clio-nova', 'Aria')
  await invoke('initialize-2')
  expect(onProgress.mock.lastCall).toEqual(['online', ['hr']])
  expect(alerts()).toEqual([
    expect.stringMatching(/^The memory manager could not be set up: The disk is full\./),
  ])
})
