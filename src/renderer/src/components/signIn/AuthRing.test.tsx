/*
 * Tests the sign-in screen as the operator meets it, with the main process replaced by an object
 * of canned answers. `start` renders the screen and returns ways to read it, while `type`,
 * `press`, `pass` and `answer` act on it, each inside React's `act` so that the result is drawn
 * before the next check. Time is faked and moves only through `pass`. Several tests hold a promise
 * back and settle it late, to check that an answer that comes out of order does no harm.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { BiometricVerification, PublicUser } from '../../../../contract/index.ts'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { AuthRing } from './AuthRing.tsx'

// Keeps a success from playing a sound. Vitest hoists this call above the imports, so it takes
// effect before `AuthRing` loads the module.
vi.mock('../../lib/sounds.ts', () => ({ playAuthSuccess() {} }))

const rhea: PublicUser = { id: 'u', username: 'rhea', displayName: 'Rhea', createdAt: '', lastLoginAt: null }
const refused = { success: false, error: 'Invalid username or password.' }
const signedIn = { success: true, session: { displayName: 'Rhea' } }
const touchId = { available: true, kind: 'touchId', label: 'Touch ID' }

/**
 * Shows the sign-in with a main process that knows the operator Rhea. Biometric unlock is on, unless `own` says
 * otherwise.
 */
async function start(own: object = {}) {
  // Stays pending until a test settles it, as a prompt does that waits for a finger.
  const prompt = Promise.withResolvers<BiometricVerification>()
  // `own` is spread last, so a test replaces single answers and keeps the others. The `vi.fn` ones
  // can also be counted, or given an answer for the next call.
  const auth = {
    hasUser: vi.fn(async () => true),
    getUser: async () => rhea,
    getBiometricUnlockEnabled: async () => true,
    isBiometricUnlockAvailable: async () => touchId,
    biometricUnlock: vi.fn(() => prompt.promise),
    login: vi.fn(async (): Promise<object> => refused),
    register: vi.fn(async (): Promise<object> => ({ success: true, user: rhea })),
    ...own,
  }
  // Has to be in place before rendering, since the screen puts its first questions to `tavik`
  // without anyone pressing a button.
  vi.stubGlobal('tavik', { platform: 'darwin', auth, workspaces: { list: async () => ({ workspaces: [] }) } })
  const onAuthenticated = vi.fn()
  const { page } = await render(<AuthRing onAuthenticated={onAuthenticated} />)
  return {
    auth,
    prompt,
    onAuthenticated,
    phase: () => page.querySelector('[data-phase]')?.getAttribute('data-phase'),
    // Finds errors only. Advice is drawn without the `alert` role, so tests look for it in
    // `text()`.
    message: () => page.querySelector('[role="alert"]')?.textContent,
    text: () => page.textContent,
  }
}

/**
 * Goes through the registered control and not through key presses. A control that isn't there is
 * passed over silently, so a wrong id shows up only in a later expectation.
 */
const type = (id: string, text: string) => act(async () => getControl(`authRing.${id}`)?.invoke(text))
const press = (id: string) =>
  act(async () => (getControl(`authRing.${id}`)?.getEl() as HTMLElement | null)?.click())
/**
 * The async variant also lets promises settle between the timers, which chains of timers and
 * answers depend on.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const answer = (settle: () => void) => act(async () => settle())
const focused = () => document.activeElement?.getAttribute('data-tvk-control')

/**
 * The spaces around the name are deliberate: the name is expected to be trimmed, the password to
 * arrive as typed.
 */
async function signIn(password = 'secret') {
  await type('operator', ' rhea ')
  await type('password', password)
  await press('authenticate')
}

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a finger lets the operator in, once', async () => {
  const ring = await start()
  expect(ring.text()).toContain('TOUCH ID REQUIRED')
  await answer(() => ring.prompt.resolve({ ok: true }))
  expect(ring.phase()).toBe('success')
  // Success stays on the screen for 700 ms before the app hears of it: nothing yet at 699, and
  // exactly one call however long one waits after that. The prompt's answer holds no name, so
  // "Rhea" comes from `getUser`.
  await pass(699)
  expect(ring.onAuthenticated).not.toHaveBeenCalled()
  await pass(5000)
  expect(ring.onAuthenticated.mock.calls).toEqual([['Rhea']])
})

test.each([
  ['the prompt is cancelled', { biometricUnlock: async () => ({ ok: false, reason: 'cancelled' }) }],
  ['the prompt fails', { biometricUnlock: () => Promise.reject(new Error('no answer')) }],
  ['it is switched off', { getBiometricUnlockEnabled: async () => false }],
  ['there is no sensor', { isBiometricUnlockAvailable: async () => ({ available: false }) }],
])('the password is asked for when %s', async (_case, own) => {
  const ring = await start(own)
  expect(ring.phase()).toBe('password')
  // The field gets the focus only after a delay; 300 ms are enough for it.
  expect(focused()).toBeFalsy()
  await pass(300)
  expect(focused()).toBe('authRing.password')
})

test('a wrong password is said for a moment, advice and what was typed stay', async () => {
  const ring = await start({ getBiometricUnlockEnabled: async () => false })
  // The known name is already filled in, so just the password is missing. Below, the name is blank
  // as well, and then it is the name that is asked for first.
  await press('authenticate')
  expect([ring.message(), focused()]).toEqual(['ENTER YOUR PASSWORD', 'authRing.password'])
  await type('operator', ' ')
  await press('authenticate')
  expect([ring.message(), focused()]).toEqual(['ENTER YOUR USER NAME', 'authRing.operator'])
  expect(ring.auth.login).not.toHaveBeenCalled()
  await signIn(' wrong ')
  expect(ring.auth.login).toHaveBeenCalledWith('rhea', ' wrong ')
  expect([ring.phase(), ring.message()]).toEqual(['error', 'AUTHENTICATION FAILED'])
  // The error phase is over after 1500 ms. The alert goes, and the advice takes its place.
  await pass(1500)
  expect([ring.phase(), ring.message()]).toEqual(['password', undefined])
  expect(ring.text()).toContain('CHECK THE NAME AND THE PASSWORD')
  // The field keeps its spaces, as trimming applies to what is sent and not to what was typed.
  // That is why the next attempt needs no typing.
  expect(getControl('authRing.operator')?.readState()).toBe(' rhea ')

  ring.auth.login.mockResolvedValueOnce(signedIn)
  await press('authenticate')
  await pass(700)
  expect(ring.onAuthenticated.mock.calls).toEqual([['Rhea']])
})

test('what else keeps the operator out is named', async () => {
  const ring = await start({ getBiometricUnlockEnabled: async () => false })
  // An error other than the refusal gets a different headline, and its own text in capitals as the
  // advice.
  ring.auth.login.mockResolvedValueOnce({ success: false, error: 'Another program holds the database.' })
  await signIn()
  expect(ring.message()).toBe('SIGN-IN NOT POSSIBLE')
  await pass(1500)
  expect(ring.text()).toContain('ANOTHER PROGRAM HOLDS THE DATABASE.')
  expect(ring.text()).not.toContain('CHECK THE NAME')
})

test('a finger still lets in after the operator turned to the password, a late refusal changes nothing', async () => {
  const late = await start()
  await press('use-password-instead')
  await press('register-new-operator')
  // A cancelled prompt normally leads to the password form. Here the operator has moved on to
  // registering, and must not be pulled away from it.
  await answer(() => late.prompt.resolve({ ok: false, reason: 'cancelled' }))
  expect(late.phase()).toBe('register')

  const lucky = await start()
  await press('use-password-instead')
  await answer(() => lucky.prompt.resolve({ ok: true }))
  expect(lucky.phase()).toBe('success')
})

test('the answers of two attempts end in one state', async () => {
  const ring = await start()
  const slow = Promise.withResolvers<object>()
  await press('use-password-instead')
  // The first attempt gets the answer that is held back, the second one succeeds at once. The
  // refusal and the cancelled prompt then arrive after the success and must not undo it.
  ring.auth.login.mockReturnValueOnce(slow.promise).mockResolvedValueOnce(signedIn)
  await signIn('first')
  await signIn('second')
  await answer(() => slow.resolve(refused))
  await answer(() => ring.prompt.resolve({ ok: false, reason: 'cancelled' }))
  expect([ring.phase(), ring.message()]).toEqual(['success', undefined])
  await pass(5000)
  expect(ring.onAuthenticated).toHaveBeenCalledOnce()
})

test('a refusal doesn’t follow the operator to another form', async () => {
  const ring = await start({ getBiometricUnlockEnabled: async () => false })
  const slow = Promise.withResolvers<object>()
  ring.auth.login.mockReturnValueOnce(slow.promise)
  await signIn()
  await press('register-new-operator')
  // The refusal belongs to a form that has been left, so neither its phase nor its message may
  // appear over the registration.
  await answer(() => slow.resolve(refused))
  expect([ring.phase(), ring.message()]).toEqual(['register', undefined])
})

test('a search for the sensor that ends late opens no prompt over the password form', async () => {
  const search = Promise.withResolvers<object>()
  const ring = await start({ isBiometricUnlockAvailable: () => search.promise })
  await press('use-password-instead')
  // A sensor is found after all, but by now the password form is open, so `biometricUnlock` must
  // not be called.
  await answer(() => search.resolve(touchId))
  expect(ring.auth.biometricUnlock).not.toHaveBeenCalled()
})

test('a new workspace registers its operator, and says what is wrong until it is right', async () => {
  const ring = await start({ hasUser: async () => false })
  expect(ring.phase()).toBe('register')
  expect(getControl('authRing.back-to-login')).toBeUndefined()

  // Each row passes the checks of the rows before it: something is typed, then it is long enough.
  // In the last one "secret " has a space at the end, which counts as a difference.
  const attempts = [
    ['', '', 'USERNAME AND PASSWORD REQUIRED'],
    ['12345', '12345', 'PASSWORD TOO SHORT: AT LEAST 6 CHARACTERS'],
    ['secret', 'secret ', 'PASSWORDS DO NOT MATCH'],
  ] as const
  await type('username', ' Rhea ')
  for (const [password, confirm, message] of attempts) {
    await type('password-2', password)
    await type('confirm', confirm)
    await press('register-operator')
    expect(ring.message()).toBe(message)
  }
  expect(ring.auth.register).not.toHaveBeenCalled()

  // The password is still "secret" from the last row, so correcting the confirmation is enough.
  await type('confirm', 'secret')
  ring.auth.register.mockResolvedValueOnce({ success: false, error: 'The disk is full.' })
  await press('register-operator')
  // Unlike a refused login, this error doesn't pass with time, and the phase remains `register`.
  await pass(5000)
  expect([ring.phase(), ring.message()]).toEqual(['register', 'THE DISK IS FULL.'])

  await press('register-operator')
  expect(ring.auth.register).toHaveBeenLastCalledWith('Rhea', 'secret', undefined)
  await pass(700)
  expect(ring.onAuthenticated.mock.calls).toEqual([['Rhea']])
})

test('without an answer about the operator, the password form is still to be had', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const ring = await start({ hasUser: () => Promise.reject(new Error('no answer')) })
  // Without knowing whether there is an operator, the screen stays in its biometric phase, whose
  // link is then the way out.
  expect(ring.phase()).toBe('biometric')
  await press('use-password-instead')
  expect(ring.phase()).toBe('password')
})
