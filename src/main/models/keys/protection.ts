import { safeStorage } from 'electron'

/** What protects keys and credentials on this system, worded to follow "are stored" and the like. */
export function keyProtection(): string {
  const keychain = keychainName()
  return keychain
    ? `encrypted with your OS keychain (${keychain})`
    : 'encrypted with a key in a file on this computer'
}

/** The name of the system's keychain; null without Electron, or if this Linux has none. */
function keychainName(): string | null {
  if (!process.versions.electron) return null
  if (process.platform === 'darwin') return 'Keychain'
  if (process.platform === 'win32') return 'DPAPI'
  const backend = safeStorage.getSelectedStorageBackend()
  if (backend.startsWith('kwallet')) return 'KWallet'
  return backend === 'gnome_libsecret' ? 'Secret Service' : null
}

/** Why nothing can be encrypted. On macOS, whoever has declined the question for the keychain isn't asked again. */
export const notEncrypted = (why: string): string =>
  process.platform === 'darwin'
    ? `${why.replace(/\.?$/, '.')} Start DuvevOV again, and choose “Always Allow” when macOS asks about the keychain.`
    : why
