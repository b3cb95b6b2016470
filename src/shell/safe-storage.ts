/*
 * Encrypts texts with AES-256-GCM, using one key per user data folder. The key is created on first
 * need, read from its file and then kept in memory. An encrypted text consists of version, nonce,
 * tag and hidden text, in this order, and decrypting relies on the same offsets.
 */
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import {
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import type { SafeStorage } from 'electron'
import { getPath } from './paths.ts'
import { isReady, requireReady } from './ready.ts'
import { whenFree } from './writable.ts'

const TOO_EARLY = 'safeStorage cannot be used before app is ready'

const version = Buffer.from('s1')
const nonceLength = 12
const tagLength = 16
/**
 * Where the hidden text begins: 2 + 12 + 16 = 30.
 */
const start = version.length + nonceLength + tagLength

export const safeStorage: Pick<SafeStorage, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'> = {
  isEncryptionAvailable() {
    try {
      // Before the application is ready, this is false without touching the disk. Afterwards,
      // asking may already create the key file.
      return isReady() && readKey().length > 0
    } catch (error) {
      console.error(`Texts can't be encrypted: ${(error as Error).message}`)
      return false
    }
  },
  encryptString(text) {
    requireReady(TOO_EARLY)
    // GCM must not use a nonce twice with the same key, so each text gets a new one.
    const nonce = randomBytes(nonceLength)
    const cipher = createCipheriv('aes-256-gcm', readKey(), nonce)
    const hidden = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    // The tag exists only after `final()`, which has run in the line above.
    return Buffer.concat([version, nonce, cipher.getAuthTag(), hidden])
  },
  decryptString(encrypted) {
    requireReady(TOO_EARLY)
    try {
      if (encrypted.length < start || !encrypted.subarray(0, version.length).equals(version)) {
        throw new Error('This was not encrypted here.')
      }
      const nonce = encrypted.subarray(version.length, version.length + nonceLength)
      const decipher = createDecipheriv('aes-256-gcm', readKey(), nonce, { authTagLength: tagLength })
      decipher.setAuthTag(encrypted.subarray(start - tagLength, start))
      // `final()` throws if the tag doesn't fit, so a changed text never gets returned in part.
      return Buffer.concat([decipher.update(encrypted.subarray(start)), decipher.final()]).toString('utf8')
    } catch (cause) {
      throw new Error('Error while decrypting the ciphertext provided to safeStorage.decryptString.', {
        cause,
      })
    }
  },
}

let key: Buffer | undefined
let isDeclined = false

/** The user declines the question for the keychain. As on macOS, they aren't asked again before a restart. */
export function declineKeychain(): void {
  isDeclined = true
}

function readKey(): Buffer {
  // Comes before the cached key, so that a refusal also counts once the key has been read.
  if (isDeclined) throw new Error('The user has declined the question for the keychain.')
  if (key) return key
  const file = join(getPath('userData'), 'safe-storage.key')
  if (!existsSync(file)) createKey(file)
  // Read back even if just created: if another process was faster, its key is the one in the file,
  // and both use that.
  const found = readFileSync(file)
  if (found.length !== 32) throw new Error(`The key in ${file} is damaged. Put it back from a backup.`)
  key = found
  return found
}

/**
 * Creates the file with the key. It appears only when it is complete, and never replaces an existing key, with which
 * something may be encrypted.
 */
function createKey(file: string): void {
  mkdirSync(getPath('userData'), { recursive: true })
  const draft = `${file}.${randomUUID()}`
  const handle = openSync(draft, 'wx', 0o600)
  try {
    writeSync(handle, randomBytes(32))
    fsyncSync(handle)
    // Unlike renaming, linking fails if the name is taken. The content is flushed to disk before,
    // so the final name never stands for half a key.
    linkSync(draft, file)
  } catch (error) {
    // `EEXIST` from the link means that another key is already there, and `readKey` goes on with
    // that one.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    closeSync(handle)
    // Removes only the draft's name. After a successful link, the key stays under its own.
    rmSync(draft, whenFree)
  }
}
