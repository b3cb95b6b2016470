/*
 * Renders the form for signing in and the form for registering. The typed text lives with the
 * caller: a keystroke goes through Field to onType as a partial entry, and comes back in entries.
 * Enter in a form's last field and its button lead to the same submit function, which moves the
 * cursor and then calls onSubmit, even when fields are blank.
 */
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { RegButton, RegField, type RegFieldProps } from '../../../shared/index.ts'
import styles from './AuthRing.module.css'
import type { Entries } from './useSignIn.ts'

const FOCUS_MS = 300

interface FormProps {
  entries: Entries
  onType(typed: Partial<Entries>): void
  onSubmit(): void
}

export function PasswordForm({ entries, onType, onSubmit, refused }: FormProps & { refused: boolean }) {
  const operator = useRef<HTMLInputElement>(null)
  const password = useRef<HTMLInputElement>(null)
  // The first field that still needs text: with a blank name it is the name field, otherwise the
  // password field, even if that is filled already.
  const missing = entries.username.trim() ? password : operator
  // Typing the first letter of the name changes the target to the password and starts a new timer.
  // The cursor still stays in the name field, since the timer acts only when nothing has the
  // focus.
  useFocusSoon(missing)
  const submit = () => {
    // The cursor moves only if something is blank. onSubmit follows in either case, so that the
    // caller can say what is missing.
    if (!entries.username.trim() || !entries.password.trim()) missing.current?.focus()
    onSubmit()
  }
  return (
    <form className={styles.form}>
      <Field
        id="operator"
        ref={operator}
        label="User name"
        placeholder="operator"
        value={entries.username}
        onType={username => onType({ username })}
        onEnter={() => password.current?.focus()}
      />
      <Field
        id="password"
        label="Password"
        type="password"
        placeholder="••••••••"
        ref={password}
        aria-invalid={refused}
        value={entries.password}
        onType={password => onType({ password })}
        onEnter={submit}
      />
      <Submit id="authenticate" text="AUTHENTICATE" onClick={submit} />
    </form>
  )
}

export function RegistrationForm({ entries, onType, onSubmit }: FormProps) {
  const username = useRef<HTMLInputElement>(null)
  const password = useRef<HTMLInputElement>(null)
  useFocusSoon(username)
  const submit = () => {
    // Marks the old password, so that new typing replaces it if the registration is refused.
    if (entries.username.trim()) password.current?.select()
    onSubmit()
  }
  return (
    <form className={styles.form}>
      <Field
        id="username"
        label="User name"
        placeholder="username"
        ref={username}
        value={entries.username}
        onType={username => onType({ username })}
        onEnter={() => password.current?.focus()}
      />
      <Field
        id="display-name"
        label="Display name"
        placeholder="display name"
        value={entries.displayName}
        onType={displayName => onType({ displayName })}
      />
      <Field
        id="password-2"
        label="Password"
        type="password"
        placeholder="password"
        ref={password}
        value={entries.password}
        onType={password => onType({ password })}
      />
      <Field
        id="confirm"
        label="Password again"
        type="password"
        placeholder="confirm"
        value={entries.confirm}
        onType={confirm => onType({ confirm })}
        onEnter={submit}
      />
      <Submit id="register-operator" text="REGISTER OPERATOR" onClick={submit} />
    </form>
  )
}

/**
 * Field sets regId and onChange itself, so callers give a short id and a function that takes plain
 * text.
 */
type FieldProps = Omit<RegFieldProps & { multiline?: false }, 'regId' | 'onChange'> & {
  id: string
  onType(text: string): void
  onEnter?(): void
}

/**
 * The caller's props are spread first, so the fixed ones below win over them. The id "confirm" is
 * registered as "authRing.confirm".
 */
function Field({ id, onType, onEnter, ...rest }: FieldProps) {
  const press = ({ key }: KeyboardEvent) => {
    if (key === 'Enter') onEnter?.()
  }
  return (
    <RegField
      {...rest}
      regId={`authRing.${id}`}
      surface="authRing"
      className={styles.field}
      autoComplete="off"
      spellCheck={false}
      onChange={event => onType(event.target.value)}
      onKeyDown={press}
    />
  )
}

function Submit({ id, text, onClick }: { id: string; text: string; onClick(): void }) {
  return (
    <RegButton
      regId={`authRing.${id}`}
      surface="authRing"
      className={`button primary ${styles.submit}`}
      onClick={onClick}
    >
      {text}
    </RegButton>
  )
}

/** Gives a field the focus once the form has come to rest, unless the operator has begun elsewhere. */
function useFocusSoon(field: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const timer = setTimeout(() => {
      if (document.activeElement === document.body) field.current?.focus()
    }, FOCUS_MS)
    // Stops the timer when the form goes or the target changes, so that an old target cannot take
    // the focus later.
    return () => clearTimeout(timer)
  }, [field])
}
