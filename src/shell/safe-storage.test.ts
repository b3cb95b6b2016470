/*
 * Runs the encryption against a real key file in a temporary folder. Each `load` gives a module
 * without remembered state, so whatever survives between two loads has come from the file. The key
 * file is removed before each test, and the folder after the last.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'safe-storage-'))
afterAll(() => rmSync(folder, { recursive: true }))
// Vitest moves this call above the imports. That works because `folder` is only read when
// `getPath` is called.
vi.mock('./paths.ts', () => ({ getPath: () => folder }))

/** Loads the module again, as after a restart. */
const load = async () => {
  // This forgets the cached key and the refusal, but also that the application is ready. So
  // `becomeReady` has to be called on the new copy, before anything is encrypted.
  vi.resetModules()
  ;(await import('./ready.ts')).becomeReady()
  const { safeStorage, declineKeychain } = await import('./safe-storage.ts')
  return { ...safeStorage, declineKeychain }
}
const keyFile = join(folder, 'safe-storage.key')
beforeEach(() => rmSync(keyFile, { force: true }))

test('a text is read again after a restart, with a key that only its owner can read', async () => {
  const encrypted = (await load()).encryptString('schlüssel')
  expect(encrypted.includes('schl')).toBe(false)
  expect(statSync(keyFile).mode & 0o777).toBe(0o600)
  expect((await load()).decryptString(encrypted)).toBe('schlüssel')
})

test('a changed text is refused, wherever it was changed', async () => {
  const safeStorage = await load()
  const encrypted = safeStorage.encryptString('secret')
  // Flips one bit in each byte in turn, so the version, nonce, tag and hidden text are all
  // covered.
  for (let index = 0; index < encrypted.length; index++) {
    const changed = Buffer.from(encrypted)
    changed.writeUInt8(changed.readUInt8(index) ^ 1, index)
    expect(() => safeStorage.decryptString(changed), `byte ${index}`).toThrow('Error while decrypting')
  }
  // 20 bytes are fewer than the 30 that come before the hidden text.
  expect(() => safeStorage.decryptString(encrypted.subarray(0, 20))).toThrow('Error while decrypting')
})

test('a damaged key is left as it is', async () => {
  writeFileSync(keyFile, 'short')
  const safeStorage = await load()
  expect(safeStorage.isEncryptionAvailable()).toBe(false)
  expect(() => safeStorage.encryptString('secret')).toThrow('damaged')
  expect(readFileSync(keyFile, 'utf8')).toBe('short')
})

test('whoever declines the keychain isn’t asked again before a restart', async () => {
  const { declineKeychain, ...safeStorage } = await load()
  const encrypted = safeStorage.encryptString('secret')
  declineKeychain()
  expect(safeStorage.isEncryptionAvailable()).toBe(false)
  expect(() => safeStorage.encryptString('another')).toThrow('declined')
  // Even with the key already in memory, the refusal counts. The file is untouched, so the next
  // load can decrypt again.
  expect(() => safeStorage.decryptString(encrypted)).toThrow('Error while decrypting')
  expect((await load()).decryptString(encrypted)).toBe('secret')
})
