import { spawnSync } from 'node:child_process'
import { setTimeout as pause } from 'node:timers/promises'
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

/**
 * Makes sure that tests have a display of their own, so that no window gets in the developer's way. Only some of them
 * need it.
 */
export async function provideDisplay(isNeeded: boolean): Promise<void> {
  const isThere = () => process.platform !== 'linux' || spawnSync('Xvfb', ['-help']).status !== null
  if (isThere()) return
  await installWithApt('Xvfb', ['xvfb', 'libxtst6'])
  if (isNeeded && !isThere()) {
    throw new Error('Some tests need Xvfb. Install it, on Ubuntu with: sudo apt install xvfb libxtst6')
  }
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
  console.log(`Installing ${what} … If another installation is at work, this waits for it.`)
  await runApt('update')
  const { status, output } = await runApt('install', '-y', '--no-install-recommends', ...packages)
  if (status !== 0) console.error(output)
}

const patience = 10 * 60_000

/**
 * Runs apt-get, and waits while another one is at work, as it often is on a machine that has just been started. Its own
 * option for that waits for the installation alone, not for lists and downloads.
 */
async function runApt(...args: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C' }
  const deadline = Date.now() + patience
  for (;;) {
    const result = await runQuietly('apt-get', args, { env })
    if (!result.output.includes('Could not get lock') || Date.now() > deadline) return result
    await pause(2000)
  }
}
