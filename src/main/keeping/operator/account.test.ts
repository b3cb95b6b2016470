/*
 * Tests the operator's account through its requests, and looks into the `users` table where an
 * answer can't show what was stored. It covers registration, signing in, accounts with an existing
 * hash and the switch for biometric unlock. The tests share one database, which is why each begins
 * by emptying the table.
 */
import '../../frame/storage/testing.ts'

import { beforeEach, expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { db } from '../../frame/storage/index.ts'
import { registerAuthHandlers } from './channels.ts'

registerAuthHandlers()
// There can be only one operator, so a row left by one test would make the next registration fail.
beforeEach(() => db.exec('DELETE FROM users'))

const stored = () => db.all('SELECT * FROM users')

test('the operator registers once and signs in by name, however it is written', async () => {
  expect(await request('auth:getUser')).toBeNull()
  const registered = await request('auth:register', '  Rhea ', ' secret ')
  const user = await request('auth:getUser')
  expect(registered).toEqual({ success: true, user })
  expect(user).toEqual({
    id: expect.any(String),
    username: 'rhea',
    displayName: 'Rhea',
    createdAt: expect.stringMatching(/Z$/),
    lastLoginAt: null,
  })

  const session = { userId: user?.id, username: 'rhea', displayName: 'Rhea', loginAt: expect.any(String) }
  // The name is trimmed and put in lower case, but the password is taken as it is: its spaces
  // belong to it.
  expect(await request('auth:login', ' RHEA', ' secret ')).toEqual({ success: true, session })
  expect((await request('auth:getUser'))?.lastLoginAt).toMatch(/Z$/)
  expect(await request('auth:register', 'other', 'secret')).toEqual({
    success: false,
    error: 'A user already exists. DuvevOV is single-user.',
  })
  // The whole row is searched as text, so the password may not stand readable in any column.
  expect(JSON.stringify(stored())).not.toContain('secret')
})

// Without its spaces ` r ` has one character, below the least of 2, and `12345` has five, below
// the least of 6.
test.each([
  [' r ', 'secret', 'Username must be at least 2 characters.'],
  ['rhea', '12345', 'Password must be at least 6 characters.'],
])('registration of %j with %j is refused', async (username, password, error) => {
  const answer = await request('auth:register', username as string, password as string)
  expect(answer).toEqual({ success: false, error })
  expect(stored()).toEqual([])
})

test('an unknown name and a wrong password can’t be told apart and leave no trace', async () => {
  await request('auth:register', 'rhea', 'secret')
  // The whole rows are compared before and after, so a refused attempt that stored a sign-in time
  // would show.
  const before = stored()
  const refused = { success: false, error: 'Invalid username or password.' }
  expect(await request('auth:login', 'rhea', 'Secret')).toEqual(refused)
  expect(await request('auth:login', 'rhea', 'secret ')).toEqual(refused)
  expect(await request('auth:login', 'nobody', 'secret')).toEqual(refused)
  expect(stored()).toEqual(before)
})

test('who can’t be written down as signed in, as on a full disk, is signed in all the same', async () => {
  await request('auth:register', 'rhea', 'secret')
  // The trigger makes every update of `users` fail while reading still works, so only the storing
  // of the sign-in time goes wrong.
  db.exec("CREATE TRIGGER full BEFORE UPDATE ON users BEGIN SELECT RAISE(ABORT, 'full'); END")
  expect(await request('auth:login', 'rhea', 'secret')).toMatchObject({ success: true })
  // `beforeEach` deletes rows but no triggers. Left in place, this one would also stop the switch
  // for biometric unlock from being stored in the last test.
  db.exec('DROP TRIGGER full')
})

test('an account of an earlier installation still signs in', async () => {
  // The row is inserted directly with a fixed hash. Had `hashPassword` made it, a change to the
  // hashing would alter both sides and go unnoticed. The `ä` makes the test depend on the text
  // encoding too.
  db.exec(`INSERT INTO users (id, username, display_name, password_hash, salt, created_at) VALUES ('u', 'rhea', 'Rhea',
    'e7af5a0dc055d484772bcee03941a88e05eed00b51ac368ad557f016e3b205fd', '000102030405060708090a0b0c0d0e0f', '')`)
  expect(await request('auth:login', 'rhea', 'pässword')).toMatchObject({ success: true })
})

test('the switch for biometric unlock is off until the operator turns it on', async () => {
  await request('auth:register', 'rhea', 'secret')
  const userId = (await request('auth:getUser'))?.id ?? ''
  const enabled = () => request('auth:getBiometricUnlockEnabled', userId)
  expect(await enabled()).toBe(false)
  // An unknown id matches no row: the request doesn't fail, and the operator's own switch stays
  // off.
  await request('auth:setBiometricUnlockEnabled', { userId: 'nobody', enabled: true })
  expect(await enabled()).toBe(false)
  expect(await request('auth:setBiometricUnlockEnabled', { userId, enabled: true })).toEqual({ ok: true })
  expect(await enabled()).toBe(true)
  // A user who doesn't exist reads as switched off, not as an error.
  expect(await request('auth:getBiometricUnlockEnabled', 'nobody')).toBe(false)
})
