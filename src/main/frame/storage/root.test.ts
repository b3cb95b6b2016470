/*
 * Starts the storage in an empty home and checks which root it takes, who can open that folder,
 * and when it calls the database damaged. Files have to lie in place before `startStorage`, since
 * the root is settled while the storage loads.
 */
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { enterEmptyHome, startStorage } from './testingHome.ts'

// `root` is what this start uses, `next` what the following one tries. They differ for a missing
// folder only. `plain/workspace` holds no database, so it counts as a root itself.
test.each([
  { pointer: null, root: 'DuvevOV', next: 'DuvevOV' },
  { pointer: ' \n', root: 'DuvevOV', next: 'DuvevOV' },
  { pointer: 'chosen\n', root: 'chosen', next: 'chosen' },
  { pointer: 'chosen/workspace', root: 'chosen', next: 'chosen' },
  { pointer: 'plain/workspace', root: 'plain/workspace', next: 'plain/workspace' },
  { pointer: 'missing', root: 'DuvevOV', next: 'missing' },
])('the pointer $pointer leads to $root', async ({ pointer, root, next }) => {
  const home = enterEmptyHome()
  mkdirSync(join(home, 'chosen/workspace'), { recursive: true })
  writeFileSync(join(home, 'chosen/workspace/duvevov.db'), '')
  mkdirSync(join(home, 'plain/workspace'), { recursive: true })
  // Joined to the home, the blank pointer would name the home itself, and no longer be blank.
  if (pointer) writeFileSync(join(home, '.duvevov-workspace'), pointer.trim() ? join(home, pointer) : pointer)

  const storage = await startStorage()
  expect(storage.storageFailure()).toBeNull()
  expect(storage.WORKSPACE_DIR).toBe(join(home, root))
  expect(storage.activeRoot()).toBe(join(home, next))
})

test.skipIf(process.platform === 'win32')('other users of the computer see nothing of it', async () => {
  enterEmptyHome()
  const { WORKSPACE_DIR } = await startStorage()
  // The mask 0o077 leaves the rights of the group and of all others.
  expect(statSync(WORKSPACE_DIR).mode & 0o077).toBe(0)
})

test.each([
  { fault: 'a file in the place of a folder', file: 'DuvevOV/config' },
  { fault: 'a damaged database', file: 'DuvevOV/workspace/duvevov.db' },
])('$fault is told in a sentence, by every use of the database too', async ({ file }) => {
  const path = join(enterEmptyHome(), file)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, 'not what it should be'.repeat(100))

  const storage = await startStorage()
  const failure = storage.storageFailure()
  expect(failure?.message).toMatch(/start DuvevOV again/i)
  expect(failure?.message).toContain(path)
  expect(() => storage.getAppPref('any')).toThrow(failure as Error)
})

test('a database that is empty or missing beside work is a damaged one, and so is one found damaged at work', async () => {
  const home = enterEmptyHome()
  const path = join(home, 'DuvevOV/workspace/duvevov.db')
  const first = await startStorage()
  first.db.exec('CREATE TABLE texts (text TEXT)')
  first.db.run('INSERT INTO texts VALUES (?)', ['x'.repeat(20_000)])
  first.db.close()
  // The first 8192 bytes stay, so the database still opens. The 20,000 characters can't fit in
  // there, so reading them meets the damage.
  writeFileSync(path, readFileSync(path).fill(7, 8192))
  const second = await startStorage()
  expect(second.storageFailure()).toBeNull()
  expect(() => second.db.all('SELECT * FROM texts')).toThrow('is damaged')
  second.db.close()
  expect((await startStorage()).storageFailure()?.message).toContain('is damaged')

  rmSync(path)
  writeFileSync(path, '')
  // Without `force` this fails if the file isn't there, so it also shows that the damage was noted
  // beside the database.
  rmSync(`${path}-damaged`)
  const empty = await startStorage()
  expect(empty.storageFailure()).toBeNull()
  empty.db.close()
  // The same empty file passed above, while the workspace held no work. The note makes the
  // difference.
  writeFileSync(path, '')
  writeFileSync(join(home, 'DuvevOV/memory/vault/note.md'), 'Mine')
  expect((await startStorage()).storageFailure()?.message).toContain('is damaged')

  // With no database file at all, a note in the vault is no sign of damage, but a report among the
  // artifacts is.
  rmSync(path)
  const broughtAlong = await startStorage()
  expect(broughtAlong.storageFailure()).toBeNull()
  broughtAlong.db.close()
  rmSync(path)
  writeFileSync(join(home, 'DuvevOV/workspace/artifacts/report.md'), 'Done')
  expect((await startStorage()).storageFailure()?.message).toContain('is damaged')
})
