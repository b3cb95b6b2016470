/*
 * Finds the browser program that is to show the windows. A choice in DUVEVOV_BROWSER comes first,
 * then the folders of PATH, then the usual places of each system. Candidates are judged by their
 * files alone, without starting them.
 */
import { accessSync, constants, readFileSync, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { platform } from '../host.ts'

/**
 * The order is the preference: `chromium` in the last folder of PATH wins over `google-chrome` in
 * the first.
 */
const names = [
  'chromium',
  'google-chrome',
  'google-chrome-stable',
  'chromium-browser',
  'chrome',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser',
  'brave',
  'vivaldi',
]

const macApplications = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser', 'Vivaldi']

const windowsPrograms = [
  'Google/Chrome/Application/chrome.exe',
  'Chromium/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'BraveSoftware/Brave-Browser/Application/brave.exe',
]

/**
 * Some systems start these browsers with a script that takes longer than everything else. These are the programs
 * themselves.
 */
const wrapped: Readonly<Record<string, string>> = { '/usr/bin/chromium': '/usr/lib/chromium/chromium' }

export function findBrowser(): string {
  const chosen = process.env.DUVEVOV_BROWSER
  if (chosen) {
    // A wrong choice throws instead of falling back to the search. A valid one is taken as it is,
    // even from the Snap Store.
    if (isProgram(chosen)) return chosen
    throw new Error(`DUVEVOV_BROWSER names ${chosen}, which is not a program. Set it to a Chromium browser.`)
  }
  // `isProgram` has to come first, since `statSync` in `isSnap` throws for a path that doesn't
  // exist.
  const found = [...onPath(), ...usualPlaces()].find(path => isProgram(path) && !isSnap(path))
  if (!found) {
    throw new Error(
      'No browser was found to show windows with. Install Google Chrome, Microsoft Edge or Chromium, but on Linux not from the Snap Store.',
    )
  }
  const direct = wrapped[found]
  return direct && isProgram(direct) ? direct : found
}

function onPath(): string[] {
  // An empty entry would turn into a bare name, which is looked up in the current folder.
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  const suffix = platform === 'win32' ? '.exe' : ''
  return names.flatMap(name => folders.map(folder => join(folder, name + suffix)))
}

function usualPlaces(): string[] {
  if (platform === 'darwin') {
    const folders = ['/Applications', join(process.env.HOME ?? '', 'Applications')]
    return folders.flatMap(folder =>
      macApplications.map(name => join(folder, `${name}.app/Contents/MacOS`, name)),
    )
  }
  if (platform === 'win32') {
    const folders = [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA]
    return folders
      .filter(folder => folder !== undefined)
      .flatMap(folder => windowsPrograms.map(p => join(folder, p)))
  }
  return ['/opt/google/chrome/chrome', '/var/lib/flatpak/exports/bin/org.chromium.Chromium']
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/**
 * Whether a browser comes from the Snap Store, or is a script that starts such a one, as Ubuntu's `chromium-browser`.
 * They may not read hidden folders, where profiles lie.
 */
function isSnap(path: string): boolean {
  // Only files below 65,536 bytes are searched for this text, so a browser's large binary isn't
  // read into memory.
  const folder = '/snap/bin/'
  return (
    path.includes(folder) || (statSync(path).size < 2 ** 16 && readFileSync(path, 'utf8').includes(folder))
  )
}
