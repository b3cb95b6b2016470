import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { getAppPref } from '../storage/index.ts'

const SCAN_DIRS: readonly string[] = [
  '/Applications',
  join(homedir(), 'Applications'),
  '/System/Applications',
  '/System/Applications/Utilities',
]

/** Where applications are looked for. The preference `app_scan_folders` replaces the list: one full path a line. */
export const scanFolders = (): readonly string[] =>
  getAppPref('app_scan_folders')?.split('\n').filter(isAbsolute) ?? SCAN_DIRS
