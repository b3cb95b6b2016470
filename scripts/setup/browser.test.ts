/*
 * Tests how a missing display is provided, with a shell script in place of apt-get, so that
 * nothing is really installed.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { provideDisplay } from './browser.ts'

/** A computer without Xvfb, on which apt-get does this. */
function withApt(does: string) {
  const folder = mkdtempSync(join(tmpdir(), 'duvevov-apt-'))
  // PATH will hold this folder alone, so the script changes into it: an Xvfb that it creates there
  // is then found.
  writeFileSync(join(folder, 'apt-get'), `#!/bin/sh\ncd ${folder}\n${does}\n`, { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  // Without root, apt-get would not be tried at all.
  vi.spyOn(process, 'getuid').mockReturnValue(0)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    rmSync(folder, { recursive: true })
  })
}

test.skipIf(process.platform !== 'linux')('what is missing is installed once apt is free', async () => {
  // The first install reports a lock, the second, two seconds later, puts Xvfb in place. Programs
  // need their full path here.
  withApt(`[ $1 = install ] || exit 0
    [ -e asked ] && exec /bin/ln -s /bin/true Xvfb
    echo > asked
    echo 'E: Could not get lock /var/lib/dpkg/lock-frontend.' >&2
    exit 100`)
  await provideDisplay(true)
})

test.skipIf(process.platform !== 'linux')('only who needs a display is stopped without one', async () => {
  // Even the question for its version fails, so no installation is attempted.
  withApt('exit 100')
  await provideDisplay(false)
  await expect(provideDisplay(true)).rejects.toThrow('sudo apt install xvfb')
})
