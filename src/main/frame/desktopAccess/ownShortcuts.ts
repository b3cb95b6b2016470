import { globalShortcut } from 'electron'
import { canonicalCombo } from './keys/combination.ts'

export const OWN_SHORTCUT = 'This combination belongs to DuvevOV itself, and only the user may press it.'

/**
 * Our shortcuts that work in front of every application. The keys are Electron's names for them, the values our own.
 */
const held = new Map<string, string>()

/** Registers a shortcut. Answers false if another application has it already. */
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

/**
 * Whether a combination is one of our own shortcuts. Agents may never press these, since they could approve something
 * in the user's place. The shortcuts are remembered here because Electron can't be asked about every key.
 */
export const isOwnShortcut = (combo: string): boolean => [...held.values()].includes(canonicalCombo(combo))
