import { spawnSync } from 'node:child_process'
import { findBrowser } from '../../src/shell/browser/find.ts'
import { runQuietly } from './command.ts'

/** Sees to it that there is a browser to show windows with, installing one where that needs no question. */
export async function provideBrowser(): Promise<void> {
  if (!isMissing()) return
  // The pages bring their own fonts for Latin text; what those lack is looked for in the system's.
  const fonts = ['fontconfig', 'fonts-dejavu-core', 'fonts-liberation', 'fonts-noto-color-emoji']
  if (!process.env.DUVEVOV_BROWSER) await installWithApt('Chromium', ['chromium', ...fonts])
  findBrowser()
}

/** Sees to it that tests have a display of their own, on which nothing gets into the developer's way. */
export async function provideDisplay(): Promise<void> {
  if (process.platform !== 'linux' || spawnSync('Xvfb', ['-help']).status !== null) return
  await installWithApt('Xvfb', ['xvfb', 'libxtst6'])
}

function isMissing(): boolean {
  try {
    findBrowser()
    return false
  } catch {
    return true
  }
}

async function installWithApt(what: string, packages: readonly string[]): Promise<void> {
  if (process.getuid?.() !== 0 || spawnSync('apt-get', ['--version']).status !== 0) return
  console.log(`Installing ${what} …`)
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  await runQuietly('apt-get', ['update'], { env })
  const install = ['install', '-y', '--no-install-recommends', ...packages]
  const { status, output } = await runQuietly('apt-get', install, { env })
  if (status !== 0) console.error(output)
}
