import type { ReactNode } from 'react'
import { RegClickable } from '../../../../../shared/index.ts'
import styles from './Sound.module.css'

interface SwitchRowProps {
  regId: string
  title: string
  /** Stands beside the title. */
  tag?: string
  isOn: boolean
  onFlip(): unknown
  children: ReactNode
}

/** A row with a setting that is on or off, and an explanation. */
export function SwitchRow({ regId, title, tag, isOn, onFlip, children }: SwitchRowProps) {
  return (
    <RegClickable
      regId={regId}
      surface="settings"
      label={title}
      selected={isOn}
      className={styles.switch}
      onClick={onFlip}
    >
      <span className="title">
        {title} {tag && <span className="badge">{tag}</span>}
      </span>
      <span className="toggle" data-on={isOn || undefined} aria-hidden="true" />
      <span className="second">{children}</span>
    </RegClickable>
  )
}
