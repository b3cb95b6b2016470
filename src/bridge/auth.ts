/*
 * Ties sign-in, biometric unlocking and the profile to their request channels. The profile is a
 * group of its own, with the prefix `profile:` instead of `auth:`.
 */
import { request } from './members.ts'

export const auth = {
  hasUser: request('auth:hasUser'),
  getUser: request('auth:getUser'),
  register: request('auth:register'),
  login: request('auth:login'),
  biometricUnlock: request('auth:biometricUnlock'),
  getBiometricUnlockEnabled: request('auth:getBiometricUnlockEnabled'),
  setBiometricUnlockEnabled: request('auth:setBiometricUnlockEnabled'),
  isBiometricUnlockAvailable: request('auth:isBiometricUnlockAvailable'),
}

export const profile = {
  readUser: request('profile:readUser'),
}
