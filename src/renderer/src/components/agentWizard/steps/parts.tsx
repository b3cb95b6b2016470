import type { CSSProperties, ReactNode } from 'react'
import { RegButton, RegToggle } from '../../../../shared/index.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { WorkButton } from '../../controls/WorkButton.tsx'
import { walk } from '../../controls/walk.ts'
import { inWords } from '../choices.ts'
import styles from './Steps.module.css'

interface GroupProps {
  caption: string
  /** What can be done for the user here, at the caption's end. */
  action?: ReactNode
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
  onClick(): unknown
}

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

interface ChoicesProps {
  label: string
  options: readonly string[]
  value: string
  /** How many stand in a row, where there are several rows. */
  columns?: number
  className: string | undefined
  /** Draws the button of an option. */
  children(option: string, radio: { role: 'radio'; 'aria-checked': boolean; tabIndex: number }): ReactNode
}

/** Options of which one is chosen. They are one stop of the Tab key; arrow keys choose among them. */
export function Choices({ label, options, value, columns = 1, className, children }: ChoicesProps) {
  const stop = options.includes(value) ? value : options[0]
  return (
    <div
      role="radiogroup"
      aria-label={label}
      className={className}
      onKeyDown={event => walk(event, 'radio', columns)?.click()}
    >
      {options.map(option =>
        children(option, {
          role: 'radio',
          'aria-checked': option === value,
          tabIndex: option === stop ? 0 : -1,
        }),
      )}
    </div>
  )
}

interface RadioRowProps {
  label: string
  options: readonly string[]
  value: string
  onChange(option: string): void
}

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
          {inWords(option)}
        </RegButton>
      )}
    </Choices>
  )
}

interface CheckRowProps {
  label: string
  checked: boolean
  onChange(checked: boolean): void
  regId?: string
  style?: CSSProperties
}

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
