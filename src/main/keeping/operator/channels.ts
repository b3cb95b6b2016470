/*
 * Connects the auth channels to the account functions and to the biometric ones. Users are sent
 * out through `publicUser`, which takes the password hash and salt away. The biometric channels
 * pass no overrides, so the real platform and the default time limits apply.
 */
import type { PublicUser } from '../../../contract/index.ts'
import { handle, handleOk, handleOr, handleSuccess } from '../../frame/messages/index.ts'
import {
  getBiometricUnlockEnabled,
  getUser,
  hasUser,
  loginUser,
  registerUser,
  setBiometricUnlockEnabled,
  type User,
} from './account.ts'
import { checkBiometricAvailability, requestBiometricVerification } from './biometrics.ts'

export function registerAuthHandlers(): void {
  handle('auth:hasUser', hasUser)
  handle('auth:getUser', () => publicUser(getUser()))
  handleSuccess('auth:register', (username, password, displayName) => ({
    user: publicUser(registerUser(username, password, displayName)),
  }))
  handleSuccess('auth:login', (username, password) => ({
    session: loginUser(username, password),
  }))

  // The second argument makes the answer for a failure: here, a setting that can't be read counts
  // as switched off.
  handleOr('auth:getBiometricUnlockEnabled', () => false, getBiometricUnlockEnabled)
  handleOk('auth:setBiometricUnlockEnabled', ({ userId, enabled }) =>
    setBiometricUnlockEnabled(userId, enabled),
  )
  handleOr(
    'auth:isBiometricUnlockAvailable',
    () => ({ available: false, kind: 'unavailable', label: 'Biometric unlock', reason: 'error' }),
    () => checkBiometricAvailability(),
  )
  handleOr(
    'auth:biometricUnlock',
    error => ({ ok: false, reason: 'failed', error }),
    () => requestBiometricVerification('unlock DuvevOV operator access'),
  )
}

function publicUser(user: User): PublicUser
function publicUser(user: User | null): PublicUser | null
/**
 * The overloads keep null out of the type when a user is certain, as after registering.
 */
function publicUser(user: User | null): PublicUser | null {
  if (!user) return null
  // Removes by name, so a secret field added to `User` has to be added here, too, or it would be
  // sent along.
  const { passwordHash: _hash, salt: _salt, ...known } = user
  return known
}
