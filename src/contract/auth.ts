import type { OkResult, SuccessResult } from './results.ts'
import type { ShortText } from './texts.ts'

/** The local operator as pages know them: nothing of the password leaves the main process. */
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
  /** Absent when available. */
  readonly reason?: string
}

export type BiometricVerification =
  | { readonly ok: true }
  | {
      readonly ok: false
      readonly reason: 'unavailable' | 'cancelled' | 'failed'
      readonly error?: string
    }

/** An unknown name and a wrong password are refused alike; whatever else fails has a sentence of its own. */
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
