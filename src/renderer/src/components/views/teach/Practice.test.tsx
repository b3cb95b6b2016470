import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import type { ModuleStanding } from '../../../../../contract/index.ts'
import { getControl } from '../../../../shared/index.ts'
import { render } from '../../../../shared/testing.tsx'
import { Practice } from './Practice.tsx'

const chrome = {
  appId: 'chrome',
  bundleId: 'com.google.Chrome',
  appName: 'Google Chrome',
  accessLevel: 'full',
}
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
  const { page } = await render(<Practice learnerId="ada" module={module} runId={platform} />)
  await act(async () => page.querySelector('button')?.click())
  await act(async () => page.querySelector<HTMLElement>('[role=option]')?.click())
  await act(async () => getControl('teach.approve-practice')?.invoke())
  expect(runTier3Practice).toHaveBeenCalledWith(platform, target)
})
