/*
 * Backs up a small former workspace, deletes its folder, and checks that the archive is found only
 * once the running workspace is recorded as moved from there. The archive is written directly by
 * the file work, without `noteBackup`, so the search depends on the automatic folder in the home
 * folder.
 */
import '../../frame/storage/testing.ts'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { openDatabase, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { latestBackup } from './latest.ts'

test('a moved workspace finds the backup that was made where it was before, though that folder is deleted', async () => {
  const [from, backups] = [join(homedir(), 'Before'), join(homedir(), 'DuvevOV-Backups')]
  for (const folder of [join(from, 'workspace'), backups, join(WORKSPACE_DIR, '.arrival')]) {
    mkdirSync(folder, { recursive: true })
  }
  const database = openDatabase(join(from, 'workspace/duvevov.db'))
  database.exec('CREATE TABLE agents (id)')
  database.close()
  const archive = join(backups, 'moved.zip')
  await workOnFiles('writeArchive', {
    root: from,
    destination: archive,
    draft: `${archive}.part`,
    appVersion: '1',
  })
  // The manifest names `Before` as its workspace and nothing links the running one to it yet, so
  // the archive counts as another workspace's.
  expect(await latestBackup()).toBeUndefined()

  rmSync(from, { recursive: true })
  writeFileSync(join(WORKSPACE_DIR, '.arrival/move.json'), JSON.stringify({ from, copiedAt: '' }))
  expect(await latestBackup()).toMatchObject({ archive })
})
