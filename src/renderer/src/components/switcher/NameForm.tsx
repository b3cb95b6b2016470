import type { KeyboardEvent } from 'react'
import { RegButton, RegClickable, RegField } from '../../../shared/index.ts'
import styles from './ProjectSwitcher.module.css'

interface NameFormProps {
  /**
   * The button that has opened the form and is hidden meanwhile. Under its id, the chief finds that the form is open.
   */
  openerId: string
  fieldId: string
  buttonId: string
  /** The text on the form's button. */
  button: string
  label: string
  placeholder?: string
  value: string
  onType(text: string): void
  onSubmit(): unknown
}

/** A form for a name. The user confirms it with the button or with Enter. */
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
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return
    // Tells that the key was used, also to Kaelo.
    event.preventDefault()
    onSubmit()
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
