import type { ReactNode } from 'react'
import { RegSelect } from '../../controls/RegSelect.tsx'
import { CheckRow } from './parts.tsx'
import styles from './Steps.module.css'

interface AccessRowProps {
  icon: string
  name: string
  /** The line under the name. */
  state: string
  /** Whether the agent has access. The row then has an outline. */
  active: boolean
  dimmed?: boolean
  approval?: { regId: string; required: boolean; onChange(required: boolean): void }
  /** Explains the chosen level. */
  note?: string
  /** The controls at the end of the row. */
  children: ReactNode
}

/** A row for an application or a connection, with the access that the agent has. */
export function AccessRow({ icon, name, state, active, dimmed, approval, note, children }: AccessRowProps) {
  return (
    <div className={styles.access} data-active={active || undefined} data-dimmed={dimmed || undefined}>
      <div className={styles.row}>
        <span className={styles.accessIcon} aria-hidden="true">
          {icon}
        </span>
        <div className={styles.grow}>
          <p className="title cut">{name}</p>
          <p className={`value cut ${styles.line}`}>{state}</p>
        </div>
        {children}
      </div>
      {active && approval && (
        <div className={styles.under}>
          <CheckRow
            regId={approval.regId}
            label="Require approval before each action"
            checked={approval.required}
            onChange={approval.onChange}
          />
          {note && <p className={`second ${styles.line}`}>{note}</p>}
        </div>
      )}
    </div>
  )
}

interface LevelSelectProps<T extends string> {
  regId: string
  /** The name of the application or connection. */
  name: string
  levels: readonly { readonly value: T; readonly label: string }[]
  value: T
  onChange(level: T): void
}

export function LevelSelect<T extends string>({ regId, name, levels, value, onChange }: LevelSelectProps<T>) {
  return (
    <RegSelect
      regId={regId}
      surface="settings"
      label={`Access to ${name}`}
      className={`field small ${styles.level}`}
      value={value}
      onChange={({ target }) => {
        const level = levels.find(each => each.value === target.value)
        if (level) return onChange(level.value)
        return { ok: false, error: `Choose one of these: ${levels.map(each => each.value).join(', ')}.` }
      }}
    >
      {levels.map(level => (
        <option key={level.value} value={level.value}>
          {level.label}
        </option>
      ))}
    </RegSelect>
  )
}
