import type { ReactNode } from 'react'
import { ErrorLine, RegClickable, useAction } from '../../../../shared/index.ts'
import styles from './parts.module.css'

interface SwitchRowProps {
  regId: string
  title: string
  /** Stands beside the title. */
  tag?: string
  /** Undefined until it was read. */
  isOn: boolean | undefined
  /** Why it couldn't be read. */
  error?: string | null
  /** Stores the new state, and has it shown. */
  store(isOn: boolean): unknown
  children: ReactNode
}

const BUSY = { ok: false, error: 'This switch cannot be changed at the moment.' }

/** A row with a setting that is on or off, and an explanation. */
export function SwitchRow({ regId, title, tag, isOn, error, store, children }: SwitchRowProps) {
  const flip = useAction(store)
  const waits = isOn === undefined || flip.underWay
  return (
    <>
      <RegClickable
        regId={regId}
        surface="settings"
        label={title}
        selected={isOn}
        className={styles.switch}
        aria-disabled={waits}
        onClick={() => (waits ? BUSY : flip.run(!isOn))}
      >
        <span className="title">
          {title} {tag && <span className="badge">{tag}</span>}
        </span>
        <span className="toggle" data-on={isOn || undefined} aria-hidden="true" />
        <span className="second">{children}</span>
      </RegClickable>
      <ErrorLine>{flip.error ?? error}</ErrorLine>
    </>
  )
}

/** The title of a switch that is alone below its caption. */
export const switchTitle = (isOn: boolean | undefined): string =>
  isOn === undefined ? '…' : isOn ? 'ENABLED' : 'DISABLED'
