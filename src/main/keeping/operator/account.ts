import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { WRONG_LOGIN } from '../../../contract/auth.ts'
import type { LoginSession, PublicUser } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { flag, table, value } from '../../frame/storage/index.ts'

/** The whole record, which stays in the main process. Pages get a `PublicUser`. */
export interface User extends PublicUser {
  readonly passwordHash: string
  readonly salt: string
}

const users = table<User>('users', {
  id: value(),
  username: value(),
  displayName: value(),
  passwordHash: value(),
  salt: value(),
  createdAt: value(),
  lastLoginAt: value(),
})

const biometricUnlock = table<{ id: string; enabled: boolean }>('users', {
  id: value(),
  enabled: flag('biometric_unlock_enabled'),
})

export const getUser = () => users.first('ORDER BY rowid LIMIT 1')
export const hasUser = () => getUser() !== null

/** Creates the operator. There is only one. */
export function registerUser(username: string, password: string, displayName = ''): User {
  const name = username.trim()
  if (hasUser()) throw new ExplainedError('A user already exists. DuvevOV is single-user.')
  if (name.length < 2) throw new ExplainedError('Username must be at least 2 characters.')
  if (password.length < 6) throw new ExplainedError('Password must be at least 6 characters.')
  const salt = randomBytes(16).toString('hex')
  return users.insert({
    id: randomUUID(),
    username: name.toLowerCase(),
    displayName: displayName.trim() || name,
    passwordHash: hashPassword(password, salt),
    salt,
    createdAt: new Date().toISOString(),
  })
}

export function loginUser(username: string, password: string): LoginSession {
  const [user] = users.where({ username: username.trim().toLowerCase() })
  if (!user || hashPassword(password, user.salt) !== user.passwordHash) {
    throw new ExplainedError(WRONG_LOGIN)
  }
  const loginAt = new Date().toISOString()
  try {
    users.update(user.id, { lastLoginAt: loginAt })
  } catch (error) {
    // The disk may be full, for example. The operator gets in all the same, and can make room.
    console.warn('[Auth] The time of this sign-in could not be stored:', error)
  }
  return { userId: user.id, username: user.username, displayName: user.displayName, loginAt }
}

/** Must not change: no operator whose hash is stored already could sign in any more. */
export const hashPassword = (password: string, salt: string) =>
  createHash('sha256')
    .update(password + salt)
    .digest('hex')

export const getBiometricUnlockEnabled = (userId: string) => biometricUnlock.get(userId)?.enabled ?? false

export const setBiometricUnlockEnabled = (userId: string, enabled: boolean) =>
  void biometricUnlock.update(userId, { enabled })
