/*
 * Checks when installPackages calls npm and with which arguments. Each script runs in a Node
 * process of its own, in a temporary folder, because packages.ts reads the lock file and keeps its
 * marks relative to the working directory.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

/** Runs a script in a new folder, with an npm that only notes what it was asked for. */
function runIn(name: string, script: string) {
  const folder = mkdtempSync(join(tmpdir(), name))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'package-lock.json'), '{}')
  const npm = join(folder, 'npm.cjs')
  // Empties node_modules as `npm ci` does, which also removes the marks that packages.ts keeps
  // there. The notes lie outside that folder, so they outlast a second installation.
  const count = `const fs = require('node:fs')
    fs.rmSync('node_modules', { recursive: true, force: true })
    fs.mkdirSync('node_modules')
    fs.appendFileSync('installations', process.argv.slice(2).join(' ') + '\\n')`
  writeFileSync(npm, count)
  const imported = JSON.stringify(new URL('packages.ts', import.meta.url).href)
  const code = `import { installPackages, trustPackages, withPackages } from ${imported}\n${script}`
  const { stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', code], {
    cwd: folder,
    env: { PATH: process.env.PATH, npm_execpath: npm },
    encoding: 'utf8',
  })
  const noted = join(folder, 'installations')
  // Without a call there is no file, and the count has to be 0. Splitting an empty text would give
  // 1.
  const asked = existsSync(noted) ? readFileSync(noted, 'utf8').trim().split('\n') : []
  return { stderr, asked, installations: asked.length }
}

test.each([
  ['are installed anew after the first build has failed', '', 2],
  ['stay if a later build fails', 'trustPackages()', 1],
])('packages %s', (_title, before, installations) => {
  // The failing work removes the stamp only if trustPackages hasn’t run before. Without the stamp,
  // the last call installs again: 2 instead of 1.
  const script = `await installPackages()
    ${before}
    await withPackages(() => Promise.reject(new Error('No binding'))).catch(() => {})
    await installPackages()`
  expect(runIn('duvevov-packages-', script)).toMatchObject({ installations })
})

test.each([
  ['win32', true],
  ['darwin', false],
  ['linux', false],
])('on %s, packages are installed without their scripts: %s', (platform, isWithout) => {
  const script = `Object.defineProperty(process, 'platform', { value: '${platform}' })
    await installPackages()`
  // The first line holds the arguments of the one call, joined by spaces.
  const [asked] = runIn('duvevov-packages-', script).asked
  expect(asked?.includes('--ignore-scripts')).toBe(isWithout)
})

test('in a folder whose name stops the build, nothing is installed', () => {
  // The # becomes part of the working directory, so refuseFolder throws before npm is started.
  const { stderr, installations } = runIn('duvevov-C# work-', 'await installPackages()')
  expect(stderr).toContain('Rename the folder')
  expect(installations).toBe(0)
})
