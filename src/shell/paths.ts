import { mkdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { App } from 'electron'
import { manifest, platform, switches } from './host.ts'

type Name = Parameters<App['getPath']>[0]

let name = manifest.productName ?? manifest.name ?? 'Electron'
let userData: string | undefined

export const getName: App['getName'] = () => name
export const setName: App['setName'] = next => {
  name = next
}

export const getPath: App['getPath'] = wanted => {
  const path = paths[wanted]
  if (!path) throw new Error(`Failed to get '${wanted}' path`)
  return path()
}

const paths: Partial<Record<Name, () => string>> = {
  home: homedir,
  exe: () => process.execPath,
  appData,
  // Set when it is first asked for. If the application's name changes later, the folder stays.
  userData: () => {
    userData ??= expectedUserData()
    return userData
  },
  logs: () => {
    const folder =
      platform === 'darwin' ? join(homedir(), 'Library/Logs', name) : join(getPath('userData'), 'logs')
    mkdirSync(folder, { recursive: true })
    return folder
  },
  desktop: () => userFolder('DESKTOP', 'Desktop'),
  documents: () => userFolder('DOCUMENTS', 'Documents'),
  downloads: () => userFolder('DOWNLOAD', 'Downloads'),
}

export function expectedUserData(): string {
  return switches.get('user-data-dir') || join(appData(), name)
}

function appData(): string {
  if (platform === 'darwin') return join(homedir(), 'Library/Application Support')
  if (platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** The path of a folder such as the desktop. Linux keeps the translated names of these in a file. */
function userFolder(key: string, usual: string): string {
  if (platform !== 'linux') return join(homedir(), usual)
  try {
    const settings = readFileSync(join(appData(), 'user-dirs.dirs'), 'utf8')
    const path = new RegExp(`^XDG_${key}_DIR="(.+)"`, 'm').exec(settings)?.[1]
    if (path) return path.replace('$HOME', homedir())
  } catch {
    // There is no such file, so the folder has its usual name.
  }
  return join(homedir(), usual)
}
