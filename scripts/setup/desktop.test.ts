/*
 * Checks how inElectron fetches and signs Electron, without network or Mac. Each case builds a
 * temporary folder with a fake installer and starts a separate Node process there, since
 * desktop.ts finds `node_modules/electron` relative to the working directory. The first test reads
 * what the installer prints, the second what two starts in a row leave on disk.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

// The last case sets nothing of npm’s, so the terminal’s own value has to get through unchanged.
// In the other two, npm’s setting has to replace the terminal’s.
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
  // The exit code 1 makes downloadElectron throw right after the installer has printed its
  // environment, so nothing goes on to look for the program.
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

// Windows starts no script under the name of a program.
test.skipIf(process.platform === 'win32').each([
  { outcome: 'is signed as this application', codesign: 'exit 0', id: 'app.duvevov', signatures: 1 },
  {
    outcome: 'stays as it came where it can’t be signed',
    codesign: 'exit 1',
    id: 'com.electron',
    signatures: 1,
  },
  {
    outcome: 'is signed by the next start, when one was ended before the signature',
    codesign: 'test -e ended || { touch ended; kill -INT $PPID; }',
    id: 'app.duvevov',
    signatures: 2,
  },
])('on a Mac, Electron $outcome', ({ codesign, id, signatures }) => {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-electron-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const write = (name: string, content: string) => {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content, { mode: 0o755 })
  }
  const list = 'node_modules/electron/dist/Electron.app/Contents/Info.plist'
  // Creates the folders of the bundle too, because the fake installer only writes files and would
  // fail without them.
  write(list, '')
  // Like the real package, it writes path.txt last. That file is what tells the next start that
  // nothing has to be unpacked.
  const unpack = `const { writeFileSync } = require('node:fs')
    writeFileSync('${list}', 'com.electron')
    writeFileSync('node_modules/electron/path.txt', 'Electron.app')`
  write('node_modules/electron/install.js', unpack)
  write('node_modules/electron/index.js', '')
  // Called as `plutil -replace CFBundleIdentifier -string app.duvevov <list>`, so $4 is the new id
  // and $5 the file that it replaces.
  write('bin/plutil', '#!/bin/sh\nprintf %s "$4" > "$5"')
  // Adds a line per call before it succeeds, fails or ends its parent, so attempts that came to
  // nothing are counted as well.
  write('bin/codesign', `#!/bin/sh\necho signs >> signatures\n${codesign}`)
  // The platform is replaced before inElectron runs, as signElectron is only called on darwin.
  const script = `Object.defineProperty(process, 'platform', { value: 'darwin' })
    const { inElectron } = await import(${JSON.stringify(new URL('desktop.ts', import.meta.url).href)})
    inElectron()`
  const start = () =>
    spawnSync(process.execPath, ['--input-type=module', '-e', script], {
      cwd: folder,
      env: { PATH: `${join(folder, 'bin')}:${process.env.PATH}` },
    })
  // In the last case, codesign interrupts the first start while path.txt is renamed away. The
  // second start therefore unpacks and signs anew, which makes two signatures. In the others,
  // path.txt is back in place and the second start leaves everything as it is.
  start()
  start()
  expect(readFileSync(join(folder, list), 'utf8')).toBe(id)
  expect(readFileSync(join(folder, 'signatures'), 'utf8')).toBe('signs\n'.repeat(signatures))
})
