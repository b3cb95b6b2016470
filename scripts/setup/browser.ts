import { spawnSync } from 'node:child_process'
import { findBrowser } from '../../src/shell/browser/find.ts'
import { runQuietly } from './command.ts'

/** Sees to it that there is a browser to show windows with, installing one where that needs no question. */
export async function provideBrowser(): Promise<void> {
  if (!isMissing()) return
  const mayInstall = process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0
  if (mayInstall && !process.env.DUVEVOV_BROWSER) await installWithApt()
  findBrowser()
}

function isMissing(): boolean {
  try {
    findBrowser()
    return false
  } catch {
    return true
  }
}

async function installWithApt(): Promise<void> {
  console.log('Installing Chromium …')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  await runQuietly('apt-get', ['update'], { env })
  // The pages bring their own fonts for Latin text; what those lack is looked for in the system's.
  const packages = [
    'chromium',
    'fontconfig',
    'fonts-dejavu-core',
    'fonts-liberation',
    'fonts-noto-color-emoji',
  ]
  const install = ['install', '-y', '--no-install-recommends', ...packages]
  const { status, output } = await runQuietly('apt-get', install, { env })
  if (status !== 0) console.error(output)
}
