/*
 * Puts small scripts in place of browsers into a temporary folder and checks which one
 * `findBrowser` picks. None of them is ever run.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findBrowser } from './find.ts'

test.skipIf(process.platform === 'win32')(
  'a browser from the Snap Store is passed over, by whatever name it is started',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'duvevov-browsers-'))
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    })
    const install = (name: string, does: string) => {
      mkdirSync(dirname(join(folder, name)), { recursive: true })
      writeFileSync(join(folder, name), `#!/bin/sh\n${does}\n`, { mode: 0o755 })
    }
    // The first is known by its path and the second by its text. Both names are tried before Edge,
    // so Edge is only reached if both are refused.
    install('snap/bin/chromium', 'exit 21')
    install('bin/chromium-browser', 'exec /snap/bin/chromium "$@"')
    install('bin/microsoft-edge', 'exec /opt/microsoft/msedge/msedge "$@"')
    // Empty counts as not set, so the search takes place.
    vi.stubEnv('DUVEVOV_BROWSER', '')
    vi.stubEnv('PATH', `${join(folder, 'snap/bin')}:${join(folder, 'bin')}`)
    expect(findBrowser()).toBe(join(folder, 'bin/microsoft-edge'))
  },
)
