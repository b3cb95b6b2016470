/*
 * Runs the sign-in from the first question to the main process up to the call of onAuthenticated.
 * On mounting it tries the biometric unlock and falls back to the password, or goes to the
 * registration if there is no user. The three ways in all end in succeed, which stores the name;
 * an effect then plays the sound and reports the name after a delay. Refusals become a message and
 * advice for the form.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { WRONG_LOGIN } from '../../../../contract/auth.ts'
import { messageOf, useLatest } from '../../../shared/index.ts'
import { biometricMechanismLabel } from '../../lib/platform.ts'
import { playAuthSuccess } from '../../lib/sounds.ts'

const ERROR_MS = 1500
const SUCCESS_MS = 700
const SHORTEST_PASSWORD = 6

/** Whoever is known in another workspace, or has forgotten their password, could otherwise think that everything is lost. */
const NO_OPERATOR =
  'THIS WORKSPACE HAS NO OPERATOR NOW, AND EACH ONE HAS ITS OWN. REGISTER HERE: ALL THAT IS IN IT STAYS'

const CHECK =
  'CHECK THE NAME AND THE PASSWORD, THEN TRY AGAIN. IF YOU HAVE FORGOTTEN THEM, CLOSE DUVEVOV AND RUN “npm run new-account” IN ITS FOLDER'

type Screen = 'biometric' | 'password' | 'error' | 'register'

/** What the operator has typed. Both forms have the name and the password. */
export interface Entries {
  readonly username: string
  readonly password: string
  readonly confirm: string
  readonly displayName: string
}

/**
 * The state of the sign-in. A success always counts, but only once. A refusal is ignored if another form is shown by
 * now.
 */
export function useSignIn(onAuthenticated: (name: string) => void) {
  const [screen, setScreen] = useState<Screen>('biometric')
  const [errorMsg, setErrorMsg] = useState('')
  /** What the operator can do. It stays when the error message is gone. */
  const [advice, setAdvice] = useState('')
  const [knownName, setKnownName] = useState('')
  const [operator, setOperator] = useState<string | null>(null)
  const [hasExistingUser, setHasExistingUser] = useState(true)
  const [biometricLabel, setBiometricLabel] = useState<string>(() => biometricMechanismLabel())
  // The async functions outlive the render that began them, so they need the present screen and
  // not the one they closed over.
  const shown = useLatest(screen)
  const newestAttempt = useRef(0)
  // Kept in a ref so that a new callback from the parent does not restart the success effect, and
  // with it the sound and the delay.
  const authenticated = useLatest(onAuthenticated)

  // The first name stays. If the biometric unlock and a password login both succeed, the second
  // changes nothing, and the success effect does not run again.
  const succeed = useCallback((name: string) => setOperator(first => first ?? name), [])

  useEffect(() => {
    // Leaves the screen alone unless it is still the biometric one, so a late answer cannot pull
    // the operator out of the registration.
    const askForPassword = () => setScreen(current => (current === 'biometric' ? 'password' : current))

    async function start() {
      const { auth } = window.tavik
      if (!(await auth.hasUser())) {
        setHasExistingUser(false)
        // The form is shown before the workspaces are asked for, so it does not wait for them. The
        // advice follows if there are several.
        setScreen('register')
        const { workspaces } = await window.tavik.workspaces.list()
        if (workspaces.length > 1) setAdvice(NO_OPERATOR)
        return
      }
      const user = await auth.getUser()
      setKnownName(user?.username ?? '')
      if (!user || !(await auth.getBiometricUnlockEnabled(user.id))) return askForPassword()
      const mechanism = await auth.isBiometricUnlockAvailable()
      if (!mechanism.available) return askForPassword()
      setBiometricLabel(mechanism.label)
      // This can have taken seconds, and the operator may have gone on to the password.
      if (shown.current !== 'biometric') return
      // A rejected unlock counts like a failed one and leads to the password.
      const { ok } = await auth.biometricUnlock().catch(() => ({ ok: false }))
      if (ok) succeed(user.displayName || user.username || 'Operator')
      else askForPassword()
    }
    start().catch(error => console.error(`[Auth] No start of the sign-in: ${messageOf(error)}`))
  }, [shown, succeed])

  useEffect(() => {
    // Tests for null and not for an empty text, so a session with an empty display name still
    // counts as a success.
    if (operator === null) return
    playAuthSuccess()
    const timer = setTimeout(() => authenticated.current(operator), SUCCESS_MS)
    return () => clearTimeout(timer)
  }, [operator, authenticated])

  useEffect(() => {
    if (screen !== 'error') return
    const timer = setTimeout(() => {
      // Ends the error screen after 1500 ms. The message goes, but the advice stays to be read
      // beside the form.
      setScreen('password')
      setErrorMsg('')
    }, ERROR_MS)
    return () => clearTimeout(timer)
  }, [screen])

  /** Shows a form without a message. Earlier attempts can then no longer show a refusal there. */
  function show(form: 'password' | 'register'): () => boolean {
    // Takes a new number for what is shown now. If a login got 1 and the operator then opens the
    // registration, which gets 2, the login's check compares 1 with 2, and its refusal is dropped.
    const attempt = ++newestAttempt.current
    setScreen(form)
    setErrorMsg('')
    setAdvice('')
    return () => attempt === newestAttempt.current
  }

  async function login({ username, password }: Entries): Promise<void> {
    // Comes before the checks, so that an old message and its advice are gone even if a field is
    // blank.
    const isAwaited = show('password')
    if (!username.trim()) return setErrorMsg('ENTER YOUR USER NAME')
    if (!password.trim()) return setErrorMsg('ENTER YOUR PASSWORD')
    const answer = await window.tavik.auth
      .login(username.trim(), password)
      .catch(() => ({ success: false as const, error: 'No answer came. Try again' }))
    if (answer.success) succeed(answer.session.displayName)
    else if (isAwaited()) {
      setScreen('error')
      const isWrong = answer.error === WRONG_LOGIN
      setErrorMsg(isWrong ? 'AUTHENTICATION FAILED' : 'SIGN-IN NOT POSSIBLE')
      setAdvice(isWrong ? CHECK : answer.error.toUpperCase())
    }
  }

  async function register({ username, password, confirm, displayName }: Entries): Promise<void> {
    if (!username.trim() || !password.trim()) return setErrorMsg('USERNAME AND PASSWORD REQUIRED')
    // Counts the password as typed, with spaces at its ends: five characters are refused, six
    // pass.
    if (password.length < SHORTEST_PASSWORD) {
      return setErrorMsg(`PASSWORD TOO SHORT: AT LEAST ${SHORTEST_PASSWORD} CHARACTERS`)
    }
    if (password !== confirm) return setErrorMsg('PASSWORDS DO NOT MATCH')
    // Comes after the checks here, so a form that fails them keeps its advice.
    const isAwaited = show('register')
    const answer = await window.tavik.auth
      .register(username.trim(), password, displayName.trim() || undefined)
      .catch(error => ({ success: false as const, error: messageOf(error) }))
    if (answer.success) succeed(answer.user.displayName)
    else if (isAwaited()) setErrorMsg(answer.error.toUpperCase() || 'REGISTRATION FAILED')
  }

  // A success overrides the screen, whichever form is shown by then.
  const phase = operator === null ? screen : 'success'
  return { phase, errorMsg, advice, knownName, hasExistingUser, biometricLabel, show, login, register }
}
