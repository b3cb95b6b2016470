import type { OkResult, SuccessResult } from './results.ts'
import type { ShortText } from './texts.ts'

/** What pages know about the operator. Nothing that has to do with the password leaves the main process. */
export interface PublicUser {
  readonly id: string
  readonly username: string
  readonly displayName: string
  readonly createdAt: string
  readonly lastLoginAt: string | null
}

export interface LoginSession {
  readonly userId: string
  readonly username: string
  readonly displayName: string
  readonly loginAt: string
}

export interface BiometricAvailability {
  readonly available: boolean
  readonly kind: 'touchId' | 'windowsHello' | 'unavailable'
  readonly label: 'Touch ID' | 'Windows Hello' | 'Biometric unlock'
  /** Why it can't be used; absent if it can. */
  readonly reason?: string
}

export type BiometricVerification =
  | { readonly ok: true }
  | {
      readonly ok: false
      readonly reason: 'unavailable' | 'cancelled' | 'failed'
      readonly error?: string
    }

/**
 * The answer to an unknown name and to a wrong password. It is the same, so that nobody learns which it was. All other
 * errors have their own sentences.
 */
export const WRONG_LOGIN = 'Invalid username or password.'

export interface AuthRequests {
  'auth:hasUser': () => boolean
  'auth:getUser': () => PublicUser | null
  'auth:register': (
    username: ShortText,
    password: ShortText,
    displayName?: ShortText,
  ) => SuccessResult<{ user: PublicUser }>
  'auth:login': (username: ShortText, password: ShortText) => SuccessResult<{ session: LoginSession }>
  'auth:biometricUnlock': () => BiometricVerification
  'auth:getBiometricUnlockEnabled': (userId: string) => boolean
  'auth:setBiometricUnlockEnabled': (payload: { userId: string; enabled: boolean }) => OkResult
  'auth:isBiometricUnlockAvailable': () => BiometricAvailability

  'profile:readUser': () => { exists: boolean; content: string }
}
