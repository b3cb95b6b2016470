/*
 * Renders ControlTab against a fake window.tavik and checks what the page shows after controls are
 * used. The fake keeps its data in module variables, which beforeEach resets and a test may change
 * before it renders. Controls are used by their registered id through invoke, not by clicking, and
 * the page or the fake's data is checked afterwards.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ControlConfig, RecordingSession } from '../../../../../../contract/index.ts'
import { getControl } from '../../../../../shared/index.ts'
import { render } from '../../../../../shared/testing.tsx'
import { ControlTab } from './ControlTab.tsx'

let config: ControlConfig
let recordings: RecordingSession[]
let models: { id: string; label: string }[]
/**
 * Merges the patch into config and also returns the result, because the component puts the answer
 * in place of its stored settings.
 */
const setConfig = vi.fn(async (patch: Partial<ControlConfig>) => (config = { ...config, ...patch }))
const diagModal = vi.fn(async () => ({ supported: false }))

/**
 * The session id is part of the screenshot's path, so a test can tell from the image's src whose
 * picture is shown.
 */
const session = (sessionId: string, endedAt?: string): RecordingSession => ({
  sessionId,
  startedAt: '2026-03-01T10:00:00.000Z',
  endedAt,
  screenshots: [`/home/ada/${sessionId}.png`],
})

// The fake's functions read these variables when they are called, not when they are stubbed, so a
// test can assign models or recordings before rendering.
beforeEach(() => {
  config = { recordingMode: 'off', retentionDays: 7 }
  recordings = []
  models = [{ id: 'sonnet', label: 'Sonnet' }]
  vi.stubGlobal('tavik', {
    platform: 'darwin',
    computerUse: {
      availableModels: async () => models,
      getModel: async () => 'sonnet',
      getCap: async () => 50,
      // Keeps the cap between 10 and 200 and returns what is in force: 500 becomes 200 and 5
      // becomes 10.
      setCap: async (cap: number) => Math.min(Math.max(cap, 10), 200),
    },
    control: {
      diagPermissions: async () => ({ accessibility: true, screenRecording: 'denied' }),
      diagDisplays: async () => {
        // The log test needs this failure, as it looks for the message in an error line.
        throw new Error('No display answers.')
      },
      diagTargets: async () => [{ appId: 'com.notes', name: 'Notes' }],
      diagModal,
      getConfig: async () => config,
      setConfig,
      recordingList: async () => recordings,
      recordingDelete: async (ids: readonly string[]) => {
        // Changes what the next recordingList call returns, so the page shows the lower count only
        // after it has read the list again.
        recordings = recordings.filter(({ sessionId }) => !ids.includes(sessionId))
      },
    },
  })
})
afterEach(() => vi.unstubAllGlobals())

/**
 * act lets React finish the updates that the control sets off before the next expectation runs. An
 * id that isn't registered is passed over silently, so the expectation after it has to notice.
 */
const invoke = (id: string, input?: unknown) => act(async () => getControl(id)?.invoke(input))

test('the cap that is in force stands in its field', async () => {
  const { page } = await render(<ControlTab />)
  const field = page.querySelector<HTMLInputElement>('#iteration-cap')
  await invoke('settings.cap', '500')
  expect(field?.value).toBe('200')
  await invoke('settings.cap', '5')
  expect(field?.value).toBe('10')
})

test('without a model there is nothing to choose', async () => {
  models = []
  const { page } = await render(<ControlTab />)
  expect(page.textContent).toContain('connect an Anthropic key in Providers')
  expect(page.querySelector('#iteration-cap')).toBeNull()
})

test('what was measured and what failed stand in the log, the newest first', async () => {
  const { page } = await render(<ControlTab />)
  const log = () => page.querySelector('pre')?.textContent ?? ''
  expect(log()).toContain('displays ERROR: No display answers.')
  await invoke('settings.selected-target', 'com.notes')
  await invoke('settings.check-modal')
  expect(diagModal).toHaveBeenCalledWith('com.notes')
  // Without the m flag, ^ matches only at the very start of the log, so this also proves that the
  // latest entry comes first.
  expect(log()).toMatch(/^\[.*\] CHECK MODAL: {"supported":false}\n/)
})

test('settings count as saved only when they are', async () => {
  const { page } = await render(<ControlTab />)
  await invoke('settings.mode.screenshots')
  await invoke('settings.retention', '1')
  expect(page.textContent).toContain('Recordings older than 1 day are automatically deleted.')
  // Only the next call fails, and it leaves config as it was. The second save goes through the
  // merging function again.
  setConfig.mockRejectedValueOnce(new Error('The disk is full.'))
  await expect(invoke('settings.save-config')).rejects.toThrow('The disk is full.')
  expect(page.textContent).toContain('SAVE SETTINGS')
  await invoke('settings.save-config')
  expect(page.textContent).toContain('SAVED ✓')
  expect(config).toEqual({ recordingMode: 'screenshots', retentionDays: 1 })
})

test('recordings can be looked at, and deleted one by one or all', async () => {
  recordings = ['first', 'second', 'third'].map(id => session(id))
  const { page } = await render(<ControlTab />)
  await invoke('settings.selected-session.second')
  await invoke('settings.selected-img.0')
  expect(page.querySelector<HTMLImageElement>('[alt="The chosen screenshot"]')?.src).toContain('second.png')
  await invoke('settings.delete-recording.second')
  // The delete button only asks: the count stays at 3 until the question is confirmed.
  expect(page.textContent).toContain('RECORDED SESSIONS (3)')
  await invoke('settings.recordings-question.confirm')
  expect(page.textContent).toContain('RECORDED SESSIONS (2)')
  await invoke('settings.delete-recordings')
  await invoke('settings.recordings-question.confirm')
  expect(page.textContent).toContain('RECORDED SESSIONS (0)')
})
