import { spawnSync } from 'node:child_process'
import { findBrowser } from '../../src/shell/browser/find.ts'
import { runQuietly } from './command.ts'

/** Makes sure that there is a browser for the windows. It is installed if that needs no question. */
export async function provideBrowser(): Promise<void> {
  if (!isMissing()) return
  // The pages bring their own fonts for Latin text. The system needs some for everything else.
  const fonts = ['fontconfig', 'fonts-dejavu-core', 'fonts-liberation', 'fonts-noto-color-emoji']
  if (!process.env.DUVEVOV_BROWSER) await installWithApt('Chromium', ['chromium', ...fonts])
  findBrowser()
}

/** Makes sure that tests have a display of their own, so that no window gets in the developer's way. */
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
