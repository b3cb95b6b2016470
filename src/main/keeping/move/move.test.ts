/*
 * Tests the move through the same requests that the window sends: which places are refused, that a
 * check leaves no trace, and when the old folder may be deleted. The deletion cases don't run a
 * real move. They copy a folder over the running workspace and write the notes that a move leaves,
 * then change the old folder and ask for its deletion. The tests share one home folder, so names
 * made in one are still there in the next.
 */
import '../../frame/storage/testing.ts'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { fmtBytes } from '../../../contract/workspace.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { setAppPref } from '../../frame/storage/index.ts'
import { planMove } from '../arrival/index.ts'
import { registerMoveHandlers } from './index.ts'

registerMoveHandlers()
const inHome = (path: string) => join(homedir(), path)

test('the workspace moves neither into itself nor over anything, by whatever path', async () => {
  mkdirSync(inHome('full'))
  writeFileSync(inHome('full/notes.txt'), '')
  writeFileSync(inHome('file'), '')
  symlinkSync(inHome('DuvevOV/memory'), inHome('link'))
  // The empty path is the home folder itself, which holds the workspace. `link` points into the
  // workspace, so `link/new` is inside it although its text doesn't say so. `file/new` passes the
  // comparison of paths and fails only when a folder is tried below a plain file.
  for (const [path, error] of [
    ['DuvevOV', 'Target path is the same as the current workspace.'],
    ['link/../DuvevOV/', 'Target path is the same as the current workspace.'],
    ['link/new', 'Target path cannot be inside the current workspace.'],
    ['', 'Current workspace cannot be inside the target path.'],
    ['full', `Target path already exists and is not empty: ${inHome('full')}`],
    ['file/new', expect.stringMatching(/^Cannot write to target path: /)],
  ] as const) {
    // A refused place is never measured, hence the 0 bytes.
    const refused = { ok: false, error, estimatedBytes: 0 }
    expect(await request('workspace:migratePreFlight', inHome(path)), path).toMatchObject(refused)
  }
  // The move refuses these by itself, without a check before it.
  for (const [path, why] of [
    [inHome('full'), 'not empty'],
    ['new', 'whole path'],
  ] as const) {
    const refused = await request('workspace:migrateExecute', path)
    expect(refused).toMatchObject({ ok: false, error: expect.stringContaining(why) })
  }
  // The refusal comes before the safety backup, so not even the backup folder was made.
  expect(existsSync(inHome('DuvevOV-Backups'))).toBe(false)
})

test('a look at the new place leaves nothing there', async () => {
  mkdirSync(inHome('empty'))
  const warning =
    'Target directory already exists but is empty — it will be used as the migration destination.'
  // `DuvevOV-2` begins like the workspace's name but isn't inside it, so comparing paths as mere
  // text would refuse it wrongly. Its parent folder doesn't exist yet either.
  for (const [path, warnings] of [
    ['DuvevOV-2/new', []],
    ['empty', [warning]],
  ] as const) {
    const checked = await request('workspace:migratePreFlight', inHome(path))
    expect(checked).toMatchObject({
      ok: true,
      warnings,
      newPath: inHome(path),
      currentPath: inHome('DuvevOV'),
    })
    expect(checked.estimatedBytes).toBeGreaterThan(0)
  }
  expect(existsSync(inHome('DuvevOV-2/new'))).toBe(false)
})

test('only the folder that the workspace has left is deleted', async () => {
  mkdirSync(inHome('precious'))
  // One folder is unrelated, one is the running workspace, and the last is the home folder that
  // holds both.
  for (const path of ['precious', 'DuvevOV', '']) {
    expect(await request('workspace:migrateCleanup', inHome(path))).toMatchObject({ ok: false })
  }
  expect(existsSync(inHome('precious'))).toBe(true)
})

// The name of each case also steers the test: "old time" and "vault" in it choose the file time
// and the vault's place below. An empty reason means that the deletion must succeed. "old" and
// "new" are both three bytes long, so the size alone can't show that the note has changed.
test.each([
  ['', { 'memory/notes.md': 'new' }, 'after the move: memory/notes.md.'],
  [', with an old time', { 'letter.txt': 'new' }, 'after the move: letter.txt.'],
  [', with a whole folder', { 'photos/': '' }, 'after the move: photos/a.jpg.'],
  [' in the notes vault', { 'memory/notes.md': 'new' }, 'notes vault lies in this folder'],
  [
    ' by the application, a file manager or behind a link',
    {
      'workspace/duvevov.db': '',
      'workspace/logs/app.log': '',
      'memory/.DS_Store': '',
      'memory/._.DS_Store': '',
      'Thumbs.db': '',
      'link/plan.txt': '',
    },
    '',
  ],
])('what was saved in the old folder after the move%s isn’t deleted with it', async (how, files, why) => {
  const [from, root] = [inHome('former'), inHome('DuvevOV')]
  for (const folder of ['former/memory', 'former/workspace/logs', 'elsewhere']) {
    mkdirSync(inHome(folder), { recursive: true })
  }
  symlinkSync(inHome('elsewhere'), join(from, 'link'))
  writeFileSync(join(from, 'memory/notes.md'), 'old')
  // The copy is made before the old folder changes, so whatever is written below exists only
  // there.
  await workOnFiles('copyWorkspace', { from, to: root })
  // This records `former` as the place the workspace came from. Without it the request would be
  // refused for the wrong reason, as in the test before.
  planMove(root, from)
  mkdirSync(join(from, '.arrival'))
  writeFileSync(join(from, '.arrival/left.json'), JSON.stringify({ to: root }))
  mkdirSync(inHome('photos'))
  writeFileSync(inHome('photos/a.jpg'), '')
  // What a program only marks or looks at changes in its own way.
  chmodSync(join(from, 'memory/notes.md'), 0o600)
  // `link/plan.txt` is written through the link and so lands in `elsewhere`, which the deletion
  // doesn't touch. That is why it needn't hold the deletion up.
  for (const [path, content] of Object.entries(files)) {
    if (path === 'photos/') renameSync(inHome('photos'), join(from, path))
    else writeFileSync(join(from, path), content)
    // Time 0 is far older than the copy, so a new file must be noticed by more than its date.
    // Otherwise two seconds ahead puts the change clearly after the copy, though the test takes
    // only moments.
    const time = new Date(how.includes('old time') ? 0 : Date.now() + 2000)
    utimesSync(join(from, path), time, time)
  }
  // The vault case changes the same note as the first case but expects the vault's refusal, so
  // that reason has to win over the changed file.
  setAppPref('vault_path', how.includes('vault') ? join(from, 'memory') : '')
  const answer = await request('workspace:migrateCleanup', from)
  expect(answer).toEqual(why ? { ok: false, error: expect.stringContaining(why) } : { ok: true })
  expect(existsSync(from)).toBe(why !== '')
  // Deleting the old folder removes the link in it, not the folder that the link points to.
  expect(existsSync(inHome('elsewhere'))).toBe(true)
  // The next case makes `photos` again without `recursive`, which would fail if it were still
  // there.
  for (const folder of [from, inHome('photos')]) rmSync(folder, { recursive: true, force: true })
})

// These values lie on the borders between units: 512 bytes are half a KB and round up to 1, and
// exactly 1,048,576 bytes are still shown as 1024 KB, while one byte more turns them into MB.
test.each([
  [511, '0 KB'],
  [512, '1 KB'],
  [1_048_576, '1024 KB'],
  [1_048_577, '1.0 MB'],
  [1_073_741_824, '1024.0 MB'],
  [1_610_612_736, '1.50 GB'],
])('%i bytes are %s', (bytes, text) => {
  expect(fmtBytes(bytes)).toBe(text)
})
