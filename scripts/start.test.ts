/*
 * Runs the real start script as a process of its own and checks two refusals that have to come
 * before anything is installed or built. Temporary folders stand in for the home of the user and
 * for the folder of the program.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-start-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

/**
 * Sets the home under both names, since Windows reads USERPROFILE and other systems read HOME. The
 * script then never touches the real data of whoever runs the tests.
 */
const start = (home: string, cwd = process.cwd()) =>
  spawnSync(process.execPath, [resolve('scripts/start.ts')], {
    cwd,
    env: { PATH: process.env.PATH, HOME: home, USERPROFILE: home },
    encoding: 'utf8',
    timeout: 30_000,
  })

test('a program in the folder that is for the user’s work says so before anything is installed', () => {
  const home = newFolder()
  // This gives the folder two names, as on a disk that ignores capitals.
  symlinkSync(process.cwd(), join(home, 'DuvevOV'), 'junction')
  const { status, stdout, stderr } = start(home)
  expect(stderr).toContain(`Rename that folder to ${join(home, 'DuvevOV-program')}.`)
  expect({ status, stdout }).toEqual({ status: 1, stdout: '' })
})

test('a version that isn’t built yet changes nothing as long as the application is open', () => {
  const [home, program] = [newFolder(), newFolder()]
  mkdirSync(join(home, 'DuvevOV/workspace'), { recursive: true })
  const database = new DatabaseSync(join(home, 'DuvevOV/workspace/duvevov.db'))
  onTestFinished(() => database.close())
  // In WAL mode, a connection that is open keeps a shared lock even when idle. The exclusive lock
  // that isOpen tries to get then fails with code 5, SQLITE_BUSY.
  database.exec('PRAGMA journal_mode = WAL; CREATE TABLE notes (id)')
  expect(start(home, program)).toMatchObject({
    status: 1,
    stdout: '',
    stderr: 'DuvevOV is still open. Quit it, then start this version again.\n',
  })
  // The folder is still empty, so no packages, marks or output were written before the refusal.
  expect(readdirSync(program)).toEqual([])
})
