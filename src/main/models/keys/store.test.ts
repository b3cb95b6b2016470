/*
 * Tests the key store against real files in the workspace's key folder, going through the same
 * functions as the rest of the program. Failures are brought about by mocking Electron's
 * safeStorage or by overwriting a key file, and are then read back through getKeyFailureReason and
 * the log. Mocks are restored after each test, but stored keys stay, so the tests use different
 * ids.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { safeStorage } from 'electron'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { appLogPath, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { deleteApiKey, getApiKey, getKeyFailureReason, hasApiKey, setApiKey } from './index.ts'

const folder = join(WORKSPACE_DIR, 'config', 'keys')
const log = () => readFileSync(appLogPath(), 'utf8')
afterEach(() => vi.restoreAllMocks())

test('a key is kept encrypted until it is replaced or deleted', () => {
  setApiKey('p1', 'sk-first')
  setApiKey('p1', 'sk-sécond')
  expect(getApiKey('p1')).toBe('sk-sécond')
  expect(readdirSync(folder)).toEqual(['p1.key'])
  expect(readFileSync(join(folder, 'p1.key'), 'latin1')).not.toContain('sk-')

  deleteApiKey('p1')
  expect(hasApiKey('p1')).toBe(false)
  expect(readdirSync(folder)).toEqual([])
})

test('a read that gives nothing says why, until the key is entered again', () => {
  expect(getKeyFailureReason('p2')).toBeNull()
  expect(getApiKey('p2')).toBeNull()
  expect(getKeyFailureReason('p2')).toBe('absent')

  setApiKey('p2', 'sk-secret')
  expect(getKeyFailureReason('p2')).toBeNull()

  // The key file stays in place while encryption is switched off, so the reason must differ from
  // 'absent'.
  const available = vi.spyOn(safeStorage, 'isEncryptionAvailable').mockReturnValue(false)
  expect(getApiKey('p2')).toBeNull()
  expect(getKeyFailureReason('p2')).toBe('no-os-encryption')
  expect(log()).toContain('[keyManager] provider p2: a key file exists but OS encryption is unavailable')
  // The pattern allows a single full stop, at the end, so the advice for macOS must not follow
  // here.
  expect(() => setApiKey('p2', 'sk-other')).toThrow(/^OS encryption unavailable — [^.]*\.$/)
  const onMac = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  expect(() => setApiKey('p2', 'sk-other')).toThrow(
    /securely\. Start DuvevOV again, and choose “Always Allow”/,
  )
  // The refused calls threw before they wrote a file, so the first key is still there once the
  // mocks are gone.
  onMac.mockRestore()
  available.mockRestore()
  expect(getApiKey('p2')).toBe('sk-secret')

  // This isn't encrypted text, so decrypting throws. The file still exists, which is why hasApiKey
  // stays true below.
  writeFileSync(join(folder, 'p2.key'), 'written on another machine')
  expect(getApiKey('p2')).toBeNull()
  expect(getKeyFailureReason('p2')).toBe('undecryptable')
  expect(hasApiKey('p2')).toBe(true)
  expect(log()).toContain('could NOT be decrypted on this machine')

  setApiKey('p2', 'sk-again')
  expect(getApiKey('p2')).toBe('sk-again')
})

// Joined to the folder, '../outside' would reach outside.key and 'sub/../p3' would reach p3.key.
// Both files are therefore checked at the end.
test.each(['../outside', `${WORKSPACE_DIR}/outside`, 'sub/../p3', '..\\outside', '..', '.', '', 'p3\n'])(
  'no key is read, written or deleted under the name %j',
  keyId => {
    const outside = join(folder, '..', 'outside.key')
    // Properly encrypted, so a read that strayed here would return the text instead of failing as
    // undecryptable.
    writeFileSync(outside, safeStorage.encryptString('not yours'))
    setApiKey('p3', 'sk-third')

    expect(getApiKey(keyId)).toBeNull()
    expect(hasApiKey(keyId)).toBe(false)
    expect(() => setApiKey(keyId, 'sk-new')).toThrow(/^This name can’t be used/)
    deleteApiKey(keyId)
    expect(safeStorage.decryptString(readFileSync(outside))).toBe('not yours')
    expect(getApiKey('p3')).toBe('sk-third')
  },
)

test('the keys can lie in a folder of their own', async () => {
  // store.ts works out its folder once, while it loads. The variable must be set and the module
  // cache emptied before the import below, or the earlier folder would be used. The folder 'mine'
  // doesn't exist until setApiKey makes it.
  const elsewhere = join(mkdtempSync(join(tmpdir(), 'duvevov-keys-')), 'mine')
  vi.stubEnv('DUVEVOV_KEYS_DIR', elsewhere)
  vi.resetModules()
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(join(elsewhere, '..'), { recursive: true })
  })
  const own = await import('./index.ts')
  own.setApiKey('p4', 'sk-fourth')
  expect(own.getApiKey('p4')).toBe('sk-fourth')
  expect(readdirSync(elsewhere)).toEqual(['p4.key'])
  // The copy imported at the top still has the folder it was loaded with.
  expect(hasApiKey('p4')).toBe(false)
})
