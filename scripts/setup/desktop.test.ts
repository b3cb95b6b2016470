import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

test.each([
  [
    'the one of npm’s setting',
    { npm_config_https_proxy: 'http://npm', https_proxy: 'http://old' },
    'http://npm',
  ],
  ['npm’s for everything', { npm_config_proxy: 'http://npm', HTTPS_PROXY: 'http://old' }, 'http://npm'],
  ['the terminal’s', { https_proxy: 'http://terminal' }, 'http://terminal'],
])('Electron is downloaded through the proxy that npm uses: %s', (_title, settings, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-electron-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'node_modules/electron'), { recursive: true })
  const installer =
    'console.log(process.env.ELECTRON_GET_USE_PROXY, process.env.https_proxy); process.exit(1)'
  writeFileSync(join(folder, 'node_modules/electron/install.js'), installer)
  const script = `import { inElectron } from ${JSON.stringify(new URL('desktop.ts', import.meta.url).href)}; inElectron()`

  const { stdout, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    cwd: folder,
    env: { PATH: process.env.PATH, ...settings },
    encoding: 'utf8',
  })

  expect(stdout).toContain(`true ${expected}\n`)
  expect(stderr).toContain('Electron could not be downloaded')
})
