import { type ReactNode, useRef } from 'react'
import type { WorkspaceProgress } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, type RegButtonProps } from '../../../../../shared/index.ts'
import { useLostFocus } from '../../useLostFocus.ts'
import styles from './Backup.module.css'

interface CardProps {
  title: string
  /** Says what can be done here. It is shown as long as there is nothing else to say. */
  description: ReactNode
  /** The state that the card shows now. */
  state: string
  /** Set if the user has to check something first. */
  reviewing?: boolean
  children: ReactNode
}

/** A card for one thing that can be done with the workspace. When its buttons change, it keeps the focus. */
export function Card({ title, description, state, reviewing, children }: CardProps) {
  const card = useRef<HTMLElement>(null)
  useLostFocus(card, state)
  return (
    <section ref={card} tabIndex={-1} aria-label={title} className={styles.card} data-reviewing={reviewing}>
      <h4 className="title">{title}</h4>
      <p className="second">{description}</p>
      {children}
    </section>
  )
}

export const CardButton = ({ className = '', ...props }: RegButtonProps) => (
  <RegButton surface="settings" className={`button ${className}`} {...props} />
)

export const CardButtons = ({ children }: { children: ReactNode }) => (
  <div className={styles.buttons}>{children}</div>
)

/** Shows the progress. There is none before the main process reports some, since a file dialog may still be open. */
export function Progress({ of, isAmber }: { of: WorkspaceProgress | undefined; isAmber?: boolean }) {
  if (!of) return null
  const { current, total, message } = of
  return (
    <div className={styles.progress} data-amber={isAmber} role="status">
      <p className="value">{message}</p>
      {total > 0 && <progress max={total} value={Math.min(current, total)} aria-label={message} />}
    </div>
  )
}

interface FactsProps {
  of: readonly (readonly [name: string, value: ReactNode])[]
}

export function CardDetails({ of }: FactsProps) {
  return (
    <dl className={styles.details}>
      {of.map(([name, value]) => (
        <div key={name}>
          <dt className="caption">{name}</dt>
          <dd className="value">{value}</dd>
        </div>
      ))}
    </dl>
  )
}

interface FailureProps {
  title: string
  error: string
  regId: string
  onDismiss(): void
  children?: ReactNode
}

export function Failure({ title, error, regId, onDismiss, children }: FailureProps) {
  return (
    <>
      <p className={`caption ${styles.failed}`}>{title}</p>
      <ErrorLine>{error}</ErrorLine>
      {children}
      <CardButtons>
        <CardButton regId={regId} onClick={onDismiss}>
          DISMISS
        </CardButton>
      </CardButtons>
    </>
  )
}
