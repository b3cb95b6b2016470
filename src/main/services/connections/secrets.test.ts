/*
 * Checks how the secrets of a connection are stored, read, changed, removed and kept out of the
 * log. The tests go through the module's functions and also look at or overwrite the files
 * themselves, which shows what is on the disk and how foreign content is handled. This import
 * stands first because modules load in order, and `secrets.ts` derives its folder from
 * `WORKSPACE_DIR` as it loads.
 */
import '../../frame/storage/testing.ts'

import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { safeStorage } from 'electron'
import { expect, test, vi } from 'vitest'
import { withoutSecrets } from '../../frame/errors/index.ts'
import { WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { addPlatformCredential, removePlatformCredential } from './credentials.ts'
import {
  deletePlatformCredentialData,
  getPlatformCredentialData,
  hasPlatformCredentialData,
  mergePlatformCredentialData,
  setPlatformCredentialData,
} from './secrets.ts'

const folder = join(WORKSPACE_DIR, 'config', 'platform-creds')

/**
 * Secrets are only stored for an id that belongs to a connection, so the tests need a real one. It
 * starts without any.
 */
const connect = () =>
  addPlatformCredential({
    workspaceId: 'ws-default',
    platformId: 'notion',
    platformName: 'Notion',
    platformIcon: '📝',
    category: 'storage',
    authType: 'mcp',
    alias: 'Notion',
  }).id

test('secrets are kept encrypted, and a change leaves those that it does not name', () => {
  const id = connect()
  expect([hasPlatformCredentialData(id), getPlatformCredentialData(id)]).toEqual([false, null])
  mergePlatformCredentialData(id, { accessToken: 'first token 1', refreshToken: 'refresh 1' })
  // A field that is named as undefined overwrites the old one and is then dropped by
  // `JSON.stringify`. That is how a single secret is removed.
  mergePlatformCredentialData(id, { accessToken: 'Sécond token 2', refreshToken: undefined })
  expect(getPlatformCredentialData(id)).toEqual({ accessToken: 'Sécond token 2' })

  const kept = readFileSync(join(folder, `${id}.cred`))
  // In latin1, each byte is one character, so encrypted bytes can be searched as text.
  expect(kept.toString('latin1')).not.toContain('token')
  // Another version of the application may have stored further fields.
  writeFileSync(join(folder, `${id}.cred`), safeStorage.encryptString('{"later":[1],"apiKey":"k"}'))
  // The file was changed behind the module's back. Its time and size no longer fit the remembered
  // reading, so it is read again, and `later` survives although the type doesn't know it.
  mergePlatformCredentialData(id, { apiKey: 'Another key 3' })
  expect(getPlatformCredentialData(id)).toEqual({ later: [1], apiKey: 'Another key 3' })

  deletePlatformCredentialData(id)
  // The folder is empty, so replacing the file has left no other files behind either.
  expect(readdirSync(folder)).toEqual([])
})

test('secrets from another machine count as there, but not readable, until they are entered again', () => {
  const id = connect()
  // This was never encrypted here, so decrypting it fails.
  writeFileSync(join(folder, `${id}.cred`), 'encrypted elsewhere')
  expect([hasPlatformCredentialData(id), getPlatformCredentialData(id)]).toEqual([true, null])

  const available = vi.spyOn(safeStorage, 'isEncryptionAvailable').mockReturnValue(false)
  // The check for encryption comes before the file is replaced, so the old file stays.
  expect(() => mergePlatformCredentialData(id, { apiKey: 'New key 4' })).toThrow('OS encryption unavailable')
  available.mockRestore()
  // Unreadable secrets are read as null, which adds nothing to the merge, so the new key stands
  // alone.
  mergePlatformCredentialData(id, { apiKey: 'New key 4' })
  expect(getPlatformCredentialData(id)).toEqual({ apiKey: 'New key 4' })
})

test('nothing is kept for a connection that is gone, nor for what was never one', () => {
  const id = connect()
  removePlatformCredential(id)
  // A removed connection, a path out of the folder, and an empty id: none is found among the
  // connections.
  for (const other of [id, '../keys/p1', '']) {
    expect(() => setPlatformCredentialData(other, { apiKey: 'Late key 5' })).toThrow('was removed')
    expect(getPlatformCredentialData(other)).toBeNull()
  }
  // “../keys/p1” would lead to exactly this file if an id were joined to the folder unchecked.
  const key = join(WORKSPACE_DIR, 'config', 'keys', 'p1.cred')
  writeFileSync(key, '')
  deletePlatformCredentialData('../keys/p1')
  expect(existsSync(key)).toBe(true)
})

test('no secret reaches the log or a sentence, nor does the address of a server of the user’s own', () => {
  const id = connect()
  const token = 'tok_Ab3dEf6hIj9kLmNoPqRsTu=='
  // The address has a capital letter, but the sentence below has it in lower case, as `URL` spells
  // it. Both forms have to be hidden.
  mergePlatformCredentialData(id, {
    refreshToken: 'Refresh/6',
    userEmail: 'ann@example.org',
    mcpServerUrl: 'https://Mcp.example/team/7',
    namedMcpServerUrls: { crm: `https://crm.example/u/${token}/mcp?pin=Secret-88&x` },
  })
  const told = `ann@example.org Refresh/6 https://mcp.example/team/7 /u/${token}/mcp pin=Secret-88`
  // The e-mail address is no secret and stays. Of the second server's address, only the token and
  // the value of `pin` vanish; the empty value of `x` must not affect the rest.
  expect(withoutSecrets(told)).toBe('ann@example.org … … /u/…/mcp pin=…')
})
