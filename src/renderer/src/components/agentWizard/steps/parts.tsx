/*
 * Provides the building blocks that the steps share: a captioned group, a button for enhancements,
 * a row of exclusive options and a switch with its label. They hold no state: values come in as
 * properties and changes go out through callbacks, so the caller's record stays the single source.
 */
import type { CSSProperties, ReactNode } from 'react'
import { ErrorLine, RegButton, RegToggle } from '../../../../shared/index.ts'
import { Choices } from '../../controls/Choices.tsx'
import { WorkButton } from '../../controls/WorkButton.tsx'
import { choiceInWords } from '../choices.ts'
import styles from './Steps.module.css'

interface GroupProps {
  caption: string
  /** A button at the end of the caption, for something that can be done for the user. */
  action?: ReactNode
  /**
   * The outcome of the group's action or of its controls, shown below them. Null and undefined
   * both stand for no error.
   */
  error?: string | null
  children: ReactNode
}

/** One or more controls under their caption. */
export function Group({ caption, action, error, children }: GroupProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a field set can't be laid out as a row
    <div role="group" aria-label={caption} className={styles.group}>
      <div className={styles.captionRow}>
        <span className="caption">{caption}</span>
        {action}
      </div>
      {children}
      <ErrorLine>{error}</ErrorLine>
    </div>
  )
}

interface EnhanceBtnProps {
  label: string
  loading: boolean
  disabled?: boolean
  /**
   * The return type is unknown so that an asynchronous function, such as the run of an
   * enhancement, can be passed directly.
   */
  onClick(): unknown
}

/**
 * While loading, the sparkles in front of the label change to an hourglass; the label itself stays
 * the same.
 */
export function EnhanceBtn({ label, loading, disabled, onClick }: EnhanceBtnProps) {
  return (
    <WorkButton
      regId="settings.on-click"
      surface="settings"
      className="button small bare"
      underWay={loading}
      disabled={disabled}
      onClick={onClick}
    >
      {`${loading ? '⏳' : '✨'} ${label}`}
    </WorkButton>
  )
}

interface RadioRowProps {
  label: string
  options: readonly string[]
  value: string
  onChange(option: string): void
}

/**
 * Keeps onChange back and hands the remaining properties to Choices, because the buttons report
 * the choice themselves. The properties in radio are spread first, so those written after them win
 * if both set the same one.
 */
export function RadioRow({ onChange, ...choices }: RadioRowProps) {
  return (
    <Choices {...choices} className={styles.options}>
      {(option, radio) => (
        <RegButton
          {...radio}
          key={option}
          regId={`settings.change.${option}`}
          surface="settings"
          className={`button ${styles.option}`}
          onClick={() => onChange(option)}
        >
          {choiceInWords(option)}
        </RegButton>
      )}
    </Choices>
  )
}

interface CheckRowProps {
  label: string
  checked: boolean
  onChange(checked: boolean): void
  /**
   * Rows that don't give one share the default id, so only the label tells them apart.
   */
  regId?: string
  style?: CSSProperties
}

/**
 * The label element encloses the switch, so a click on the text toggles it too. The caller gets
 * the new state as a boolean, not the event.
 */
export function CheckRow({ label, checked, onChange, regId = 'settings.on-change', style }: CheckRowProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is one
    <label className={styles.check} style={style}>
      <RegToggle
        regId={regId}
        surface="settings"
        label={label}
        className="toggle"
        checked={checked}
        onChange={event => onChange(event.target.checked)}
      />
      {label}
    </label>
  )
}
