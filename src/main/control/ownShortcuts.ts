import { globalShortcut } from 'electron'
import { canonicalCombo } from './keys/combination.ts'

export const OWN_SHORTCUT = 'This combination belongs to DuvevOV itself, and only the user may press it.'

/** Shortcuts of ours that work in front of every application, by Electron's names for them. */
const held = new Map<string, string>()

/** Answers whether it could be had: another application may hold it. */
export function holdShortcut(keys: string, press: () => void): boolean {
  if (!globalShortcut.register(keys, press)) return false
  const command = process.platform === 'darwin' ? 'cmd' : 'ctrl'
  held.set(keys, canonicalCombo(keys.replace('CommandOrControl', command)))
  return true
}

export function releaseShortcut(keys: string): void {
  globalShortcut.unregister(keys)
  held.delete(keys)
}

/** Our own keys never press one: they could approve in the user's place. Electron can't be asked about every key. */
export const isOwnShortcut = (combo: string): boolean => [...held.values()].includes(canonicalCombo(combo))
