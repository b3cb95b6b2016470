import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

test.each([
  ['are installed anew after the first build has failed', '', 2],
  ['stay if a later build fails', 'trustPackages()', 1],
])('packages %s', (_title, before, installations) => {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-packages-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'package-lock.json'), '{}')
  const npm = join(folder, 'npm.cjs')
  writeFileSync(
    npm,
    `const fs = require('node:fs')
    fs.rmSync('node_modules', { recursive: true, force: true })
    fs.mkdirSync('node_modules')
    fs.appendFileSync('installations', '.')`,
  )
  const script = `
    import { installPackages, trustPackages, withPackages } from ${JSON.stringify(new URL('packages.ts', import.meta.url).href)}
    await installPackages()
    ${before}
    await withPackages(() => Promise.reject(new Error('No binding'))).catch(() => {})
    await installPackages()`
  spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    cwd: folder,
    env: { PATH: process.env.PATH, npm_execpath: npm },
  })
  expect(readFileSync(join(folder, 'installations'), 'utf8')).toHaveLength(installations)
})
