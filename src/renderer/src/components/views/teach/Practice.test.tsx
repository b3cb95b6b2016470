/*
 * Tests Practice against a stubbed window.tavik and a mocked list of agents. The first test goes
 * through the whole start on two platforms and checks which id of the application is sent. The
 * second plays task events by hand, to see which module claims a practice that was already under
 * way and which doesn't.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import type { ModuleStanding } from '../../../../../contract/index.ts'
import { getControl } from '../../../../shared/index.ts'
import { render } from '../../../../shared/testing.tsx'
import { followTasks } from '../../chat/screenTask/runs.ts'
import { Practice } from './Practice.tsx'

/**
 * The two ids differ, so that the first test can tell which one was sent.
 */
const chrome = {
  appId: 'chrome',
  bundleId: 'com.google.Chrome',
  appName: 'Google Chrome',
  accessLevel: 'full',
}
// Vitest moves this call above the imports. It works because chrome is read when useRecords is
// called, and not when the mock is set up.
vi.mock('../../records/useRecords.ts', () => ({
  useRecords: () => ({ agents: { value: [{ id: 'ada', name: 'Ada', appPermissions: [chrome] }] } }),
}))
afterEach(() => vi.unstubAllGlobals())

test.each([
  ['win32', 'chrome'],
  ['darwin', 'com.google.Chrome'],
])('on %s, practice begins in “%s”', async (platform, target) => {
  const runTier3Practice = vi.fn(async () => ({ ok: true, taskId: 'task' }))
  vi.stubGlobal('tavik', { platform, education: { runTier3Practice }, computerUse: {} })
  const module = { title: 'Basics' } as ModuleStanding
  // The platform serves as run id, which gives each case its own entry in the store that Practice
  // keeps for the whole module.
  const { page } = await render(<Practice learnerId="ada" module={module} runId={platform} />)
  await act(async () => page.querySelector('button')?.click())
  await act(async () => page.querySelector<HTMLElement>('[role=option]')?.click())
  await act(async () => getControl('teach.approve-practice')?.invoke())
  expect(runTier3Practice).toHaveBeenCalledWith(platform, target)
})

test('practice that began before the window was opened is found again, with its end', async () => {
  const goal = 'Practice for module "Basics": Open a page'
  const started = { sessionId: null, agentId: 'ada', taskId: 'earlier', goal, targetApp: 'com.google.Chrome' }
  // Holds the listeners by the name they were registered with, so that the test can send events
  // itself.
  const heard: Record<string, (payload: object) => void> = {}
  const listen = (name: string) => (callback: (payload: object) => void) => {
    heard[name] = callback
  }
  const getNews = async () => [{ channel: 'cu:taskStarted', payload: started }]
  // Any name except getNews gives a function that registers a listener, so the events needn't be
  // listed here.
  const computerUse = new Proxy(
    {},
    { get: (_, name: string) => (name === 'getNews' ? getNews : listen(name)) },
  )
  const education = { runTier3Practice: async () => ({ ok: true, taskId: 'next' }) }
  vi.stubGlobal('tavik', { platform: 'darwin', computerUse, education })
  // The run id is the title unless another is given. The last part needs two runs with the same
  // title.
  const open = (title: string, runId = title) =>
    render(<Practice learnerId="ada" module={{ title } as ModuleStanding} runId={runId} />)
  const other = await open('Advanced')
  const { page } = await open('Basics')
  await act(async () => followTasks())
  const starts = '[data-tvk-control="teach.approve-practice"]'
  // The goal quotes “Basics”, so that module claims the task and hides its start button, while
  // “Advanced” keeps its own.
  expect(page.querySelector(starts)).toBeNull()
  expect(other.page.querySelector(starts)).not.toBeNull()
  const cost = { iterations: 1, tokensIn: 0, tokensOut: 0, cacheRead: 0, cacheCreation: 0 }
  await act(async () => heard.onTaskEnded?.({ taskId: 'earlier', state: 'DONE', detail: 'Practised.', cost }))
  expect(page.textContent).toContain('Practised.')

  // What was begun here is for this subject alone.
  await act(async () => page.querySelector<HTMLElement>(starts)?.click())
  // The goal still names “Basics”, but this task was begun from the first run, so the run with the
  // same title must not claim it.
  await act(async () => heard.onTaskStarted?.({ ...started, taskId: 'next' }))
  const namesake = await open('Basics', 'of another subject')
  expect(page.querySelector(starts)).toBeNull()
  expect(namesake.page.querySelector(starts)).not.toBeNull()
})
