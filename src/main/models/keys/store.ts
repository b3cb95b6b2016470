import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { safeStorage } from 'electron'
import { ExplainedError, hideSecret } from '../../frame/errors/index.ts'
import { isPlainName, logToDisk, patiently, replaceFile, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { notEncrypted } from './protection.ts'

/** Why the last read of a key gave nothing. */
export type KeyFailure = 'absent' | 'no-os-encryption' | 'undecryptable'

const KEYS_DIR = resolve(process.env.DUVEVOV_KEYS_DIR || join(WORKSPACE_DIR, 'config', 'keys'))

const failures = new Map<string, KeyFailure>()

/** Encrypts the key with the operating system's keychain and keeps it in place of an earlier one. */
export function setApiKey(keyId: string, key: string): void {
  const file = keyFile(keyId)
  if (!file) throw new ExplainedError('This name can’t be used for an API key.')
  if (!safeStorage.isEncryptionAvailable()) {
    throw new ExplainedError(notEncrypted('OS encryption unavailable — cannot store API key securely.'))
  }
  hideSecret(key)
  mkdirSync(KEYS_DIR, { recursive: true })
  replaceFile(file, safeStorage.encryptString(key))
  failures.delete(keyId)
}

/** The stored key. Null if there is none that can be read; `getKeyFailureReason` then says why. */
export function getApiKey(keyId: string): string | null {
  const file = keyFile(keyId)
  if (!file || !existsSync(file)) return nothing(keyId, 'absent')
  if (!safeStorage.isEncryptionAvailable()) {
    return nothing(
      keyId,
      'no-os-encryption',
      'a key file exists but OS encryption is unavailable, so it cannot be read. ' +
        'On macOS this usually means the login Keychain is locked.',
    )
  }
  try {
    const key = safeStorage.decryptString(readFileSync(file))
    failures.delete(keyId)
    hideSecret(key)
    return key
  } catch (error) {
    return nothing(
      keyId,
      'undecryptable',
      `key file exists at ${file} but could NOT be decrypted on this machine ` +
        `(${(error as Error).message}). API keys are encrypted against this machine's Keychain and this app's ` +
        'signing identity, so a workspace copied from another machine — or one used by a differently-signed build ' +
        'of the app — cannot read them. Re-enter the key in Settings → Providers to re-encrypt it here.',
    )
  }
}

/** A key that was stored on another computer can't be read here, and has to be entered anew. */
export const hasUsableKey = (keyId: string): boolean =>
  getApiKey(keyId) !== null || (hasApiKey(keyId) && getKeyFailureReason(keyId) !== 'undecryptable')

export function deleteApiKey(keyId: string): void {
  const file = keyFile(keyId)
  if (file) patiently(() => rmSync(file, { force: true }))
  failures.delete(keyId)
}

/** Whether a key is kept, readable or not. */
export function hasApiKey(keyId: string): boolean {
  const file = keyFile(keyId)
  return file !== null && existsSync(file)
}

/** Why the last read of a key failed. Null if it succeeded, or if the key hasn't been read yet. */
export const getKeyFailureReason = (keyId: string): KeyFailure | null => failures.get(keyId) ?? null

/** Notes why there is no key. It goes to the log only once, since keys are read again and again. */
function nothing(keyId: string, reason: KeyFailure, told?: string): null {
  if (told && failures.get(keyId) !== reason) logToDisk(`[keyManager] provider ${keyId}: ${told}`)
  failures.set(keyId, reason)
  return null
}

/** The file of a key. Null if the id isn't a plain file name, since ids come from pages, too. */
function keyFile(keyId: string): string | null {
  return isPlainName(keyId) ? join(KEYS_DIR, `${keyId}.key`) : null
}
