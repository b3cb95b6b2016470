/*
 * Tries settings patches and a repeated start on an empty storage; the first import must set up
 * its home folder before the others load.
 */
import './testing.ts'

import { expect, test } from 'vitest'
import { getWorkspaceConfig, initWorkspace, updateWorkspaceConfig } from './index.ts'

test('null clears the default model, and a later start changes nothing', () => {
  const set = updateWorkspaceConfig({ theme: 'light', defaultProviderId: 'p', defaultModel: 'm' })
  expect(set).toMatchObject({ theme: 'light', defaultProviderId: 'p', defaultModel: 'm' })
  const cleared = updateWorkspaceConfig({ defaultModel: null })
  // Fields that the patch leaves out keep their values.
  expect(cleared).toEqual({ ...set, defaultModel: null, updatedAt: expect.any(String) })
  initWorkspace()
  expect(getWorkspaceConfig()).toEqual(cleared)
})
