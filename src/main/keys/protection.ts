import { safeStorage } from 'electron'

/** What protects keys and credentials on this system, as it follows "are stored" and the like. */
export function keyProtection(): string {
  const keychain = keychainName()
  return keychain
    ? `encrypted with your OS keychain (${keychain})`
    : 'encrypted with a key in a file on this computer'
}

/** None where Electron is missing, or Linux has none for it. */
function keychainName(): string | null {
  if (!process.versions.electron) return null
  if (process.platform === 'darwin') return 'Keychain'
  if (process.platform === 'win32') return 'DPAPI'
  const backend = safeStorage.getSelectedStorageBackend()
  if (backend.startsWith('kwallet')) return 'KWallet'
  return backend === 'gnome_libsecret' ? 'Secret Service' : null
}
