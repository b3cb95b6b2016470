/*
 * Ends a start with a damaged database in two situations that differ by one file in the workspace.
 * In both, the user has to be told and the process has to end with code 1.
 */
import '../../frame/storage/testing.ts'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { app, dialog, type MessageBoxOptions } from 'electron'
import { expect, test, vi } from 'vitest'
import { DatabaseFailure, DB_PATH, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { endStartUp } from './failure.ts'

/**
 * Put onto the shared `app` and `dialog` objects, so that `failure.ts` calls these mocks as well.
 */
const exit = vi.fn()
const showErrorBox = vi.fn()
Object.assign(app, { exit })
Object.assign(dialog, { showErrorBox })

// For a damaged database, `findWayOn` itself doesn't use the second title. It is the one
// `endStartUp` shows when the search for a way on throws.
test.each([
  {
    what: 'the last backup was saved where nothing can be looked for any more',
    file: 'config/backups.txt',
    content: DB_PATH,
    told: 'The database of your workspace is damaged',
  },
  {
    what: 'nobody can tell whether a backup has just taken its place',
    file: '.arrival/restore.json',
    content: '{',
    told: 'DuvevOV could not start',
  },
])('a failed start tells its user and ends, also where $what', async ({ file, content, told }) => {
  const path = join(WORKSPACE_DIR, file)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  // Only watched; what it does stays as it was.
  const ask = vi.spyOn(dialog, 'showMessageBox')
  await endStartUp(new DatabaseFailure('damaged', DB_PATH, new Error('malformed')))
  // A message may come by either kind of dialog, so the texts of both are gathered.
  const messages = [
    ...ask.mock.calls.map(([options]) => (options as unknown as MessageBoxOptions).message),
    ...showErrorBox.mock.calls.flat(),
  ]
  expect(messages).toContain(told)
  expect(exit).toHaveBeenCalledWith(1)
})
