import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

test('a program in the folder that is for the user’s work says so before anything is installed', () => {
  const home = mkdtempSync(join(tmpdir(), 'duvevov-start-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  // This gives the folder two names, as on a disk that ignores capitals.
  symlinkSync(process.cwd(), join(home, 'DuvevOV'), 'junction')
  const { status, stdout, stderr } = spawnSync(process.execPath, ['scripts/start.ts'], {
    env: { PATH: process.env.PATH, HOME: home, USERPROFILE: home },
    encoding: 'utf8',
    timeout: 30_000,
  })
  expect(stderr).toContain(`Rename that folder to ${join(home, 'DuvevOV-program')}.`)
  expect({ status, stdout }).toEqual({ status: 1, stdout: '' })
})
