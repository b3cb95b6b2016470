/*
 * Draws the sign-in screen for the phase that `useSignIn` reports, and passes what the user does
 * back to that hook, which decides on the next phase. The biometric phase offers a link to the
 * password form; `password` and `error` share that form; `register` has its own; `success` shows a
 * short text. This component itself holds just what has been typed, and hands it over when a form
 * is submitted.
 */
import { useState } from 'react'
import { BrandMark, Icon, RegClickable } from '../../../shared/index.ts'
import styles from './AuthRing.module.css'
import { PasswordForm, RegistrationForm } from './forms.tsx'
import { type Entries, useSignIn } from './useSignIn.ts'

/**
 * Gives each field a string from the start, since `typed` holds just the fields that were changed.
 */
const NOTHING_TYPED: Entries = { username: '', password: '', confirm: '', displayName: '' }

/**
 * Signs the operator in, by fingerprint or face or with the password. If there is no operator yet, it registers one.
 */
export function AuthRing({ onAuthenticated }: { onAuthenticated(name: string): void }) {
  const signIn = useSignIn(onAuthenticated)
  // Kept here and not in the forms, so that it survives a change between them and a refused
  // attempt.
  const [typed, setTyped] = useState<Partial<Entries>>({})
  // An error takes precedence over advice, which appears once the error has gone. After a success
  // neither is drawn, even if one is still set.
  const { phase, errorMsg, advice, hasExistingUser } = signIn

  // Later ones win. With the known name "rhea" and nothing typed the field shows "rhea", even if
  // that name arrives late. Once the user clears the field, `typed` has an empty string for it,
  // which wins, so the known name doesn't come back.
  const entries = { ...NOTHING_TYPED, username: signIn.knownName, ...typed }
  // Builds on the last state and not on the one of this render, so two changes in quick succession
  // are both kept.
  const type = (more: Partial<Entries>) => setTyped(last => ({ ...last, ...more }))
  const mechanism = signIn.biometricLabel.toUpperCase()

  return (
    <div className={styles.screen} data-phase={phase}>
      <div className={styles.ring}>
        <Rings />
        <div className={styles.inside}>
          <span className={styles.brand}>
            <BrandMark compact iconOnly />
          </span>
          {phase === 'biometric' && <span className={styles.late}>{mechanism}</span>}
          {(phase === 'password' || phase === 'error') && (
            <PasswordForm
              entries={entries}
              onType={type}
              refused={phase === 'error'}
              onSubmit={() => signIn.login(entries)}
            />
          )}
          {phase === 'register' && (
            <RegistrationForm entries={entries} onType={type} onSubmit={() => signIn.register(entries)} />
          )}
          {phase === 'success' && <span>ACCESS GRANTED</span>}
        </div>
        {errorMsg && phase !== 'success' && (
          <p className={styles.message} role="alert">
            <Icon name="warning" size={12} />
            {errorMsg}
          </p>
        )}
        {advice && !errorMsg && phase !== 'success' && (
          <p className={`${styles.message} ${styles.advice}`}>{advice}</p>
        )}
      </div>

      <div className={styles.foot}>
        {phase === 'biometric' && (
          <div className={styles.late}>
            <div className={styles.required}>{mechanism} REQUIRED</div>
            <Link
              id="use-password-instead"
              text="USE PASSWORD INSTEAD"
              onClick={() => signIn.show('password')}
            />
          </div>
        )}
        {(phase === 'password' || phase === 'error') && hasExistingUser && (
          <Link
            id="register-new-operator"
            text="REGISTER NEW OPERATOR"
            onClick={() => signIn.show('register')}
          />
        )}
        {phase === 'register' && !hasExistingUser && (
          <p className={styles.note}>
            THIS ACCOUNT STAYS ON THIS COMPUTER. ITS PASSWORD CAN’T BE RESET: KEEP IT SAFE
          </p>
        )}
        {phase === 'register' && hasExistingUser && (
          <Link id="back-to-login" text="← BACK TO LOGIN" onClick={() => signIn.show('password')} />
        )}
      </div>
    </div>
  )
}

/**
 * The id becomes part of the control's name, such as `authRing.back-to-login`, by which the tests
 * find it.
 */
function Link({ id, text, onClick }: { id: string; text: string; onClick(): void }) {
  return (
    <RegClickable
      as="button"
      regId={`authRing.${id}`}
      surface="authRing"
      className={styles.link}
      onClick={onClick}
    >
      {text}
    </RegClickable>
  )
}

/**
 * Mere decoration, hidden from screen readers. The view box has its origin in the middle, so the
 * circles need no centre of their own, and the radius of 90 leaves 10 units to the edge for the
 * stroke.
 */
function Rings() {
  return (
    <svg className={styles.rings} viewBox="-100 -100 200 200" aria-hidden="true">
      <g className={styles.outer}>
        <circle r="90" strokeDasharray="40 20 80 20" opacity=".6" />
        <circle r="90" strokeDasharray="5 55" opacity=".3" />
      </g>
      <g className={styles.inner}>
        <circle r="70" strokeDasharray="20 40" opacity=".3" />
      </g>
    </svg>
  )
}
