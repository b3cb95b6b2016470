import type { ChangeEvent, ComponentProps, ReactNode } from 'react'
import { Icon, type IconName } from '../../../../../shared/icons.tsx'
import { RegButton, RegField, RegToggle } from '../../../../../shared/index.ts'
import { RegSelect } from '../../../controls/RegSelect.tsx'
import styles from './form.module.css'

interface InpProps {
  regId: string
  label?: string
  placeholder?: string
  value: string
  type?: 'time'
  multiline?: boolean
  onChange(text: string): void
}

export function Inp({ type, multiline, onChange, ...field }: InpProps) {
  const change = (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onChange(event.target.value)
  const all = { ...field, surface: 'workflows', onChange: change }
  if (multiline) return <RegField {...all} multiline className={`field ${styles.text}`} />
  return <RegField {...all} type={type} className="field small" />
}

type SelProps = Omit<ComponentProps<typeof RegSelect>, 'surface' | 'onChange'> & {
  /** Whether it lists accounts. The chosen one is then shown whole. */
  ofAccounts?: boolean
  onChange(value: string): void
}

export const Sel = ({ ofAccounts, onChange, ...select }: SelProps) => (
  <RegSelect
    {...select}
    surface="workflows"
    className={`field small ${ofAccounts ? styles.account : ''}`}
    onChange={event => onChange(event.target.value)}
  />
)

export const Label = ({ children }: { children: ReactNode }) => (
  <span className={`caption ${styles.label}`}>{children}</span>
)

interface SwitchProps {
  regId: string
  label: string
  icon?: IconName
  checked: boolean
  className?: string
  onChange(checked: boolean): unknown
}

/** A switch with a text beside it, which can be pressed, too. */
export const Switch = ({ label, icon, className, onChange, ...toggle }: SwitchProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is one
  <label className={`${styles.switch} ${className ?? ''}`}>
    <RegToggle
      {...toggle}
      surface="workflows"
      label={label}
      className="toggle"
      onChange={event => onChange(event.target.checked)}
    />
    {icon && <Icon name={icon} size={16} />}
    {label}
  </label>
)

interface ChoiceProps<Value extends string> {
  /** The beginning of the buttons' ids. A dot and the value follow. */
  regId: string
  value: Value
  /** If they have icons, the options are shown one below the other. */
  options: readonly (readonly [value: Value, text: string, icon?: IconName])[]
  onChange(value: NoInfer<Value>): void
}

/** A few options, of which one is chosen. */
export function Choice<Value extends string>({ regId, value, options, onChange }: ChoiceProps<Value>) {
  return (
    <div className={styles.choice}>
      {options.map(([option, text, icon]) => (
        <RegButton
          key={option}
          regId={`${regId}.${option}`}
          surface="workflows"
          label={text}
          className={icon ? styles.kind : `button small ${styles.option}`}
          aria-pressed={option === value}
          onClick={() => onChange(option)}
        >
          {icon && <Icon name={icon} size={16} />}
          {text}
        </RegButton>
      ))}
    </div>
  )
}
