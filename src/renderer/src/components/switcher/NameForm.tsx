import type { KeyboardEvent } from 'react'
import { RegButton, RegClickable, RegField } from '../../../shared/index.ts'
import styles from './ProjectSwitcher.module.css'

interface NameFormProps {
  /** What opens the form, and has gone for it: the chief finds it open already. */
  openerId: string
  fieldId: string
  buttonId: string
  /** The button's caption. */
  button: string
  label: string
  placeholder?: string
  value: string
  onType(text: string): void
  onSubmit(): unknown
}

/** A name to type and to confirm, by the button or by Enter. */
export function NameForm({
  openerId,
  fieldId,
  buttonId,
  button,
  label,
  placeholder,
  value,
  onType,
  onSubmit,
}: NameFormProps) {
  const press = ({ key }: KeyboardEvent) => {
    if (key === 'Enter') onSubmit()
  }
  return (
    <RegClickable regId={`projectSwitcher.${openerId}`} surface="projectSwitcher" className={styles.form}>
      <RegField
        regId={`projectSwitcher.${fieldId}`}
        surface="projectSwitcher"
        label={label}
        placeholder={placeholder}
        className="field small"
        ref={focus}
        value={value}
        onChange={event => onType(event.target.value)}
        onKeyDown={press}
      />
      <RegButton
        regId={`projectSwitcher.${buttonId}`}
        surface="projectSwitcher"
        className="button"
        onClick={onSubmit}
      >
        {button}
      </RegButton>
    </RegClickable>
  )
}

const focus = (field: HTMLInputElement | null) => field?.focus()
