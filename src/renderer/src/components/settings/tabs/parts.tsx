import type { ReactNode } from 'react'
import styles from './parts.module.css'

interface SectionProps {
  caption: string
  /** At the end of the caption's line. */
  action?: ReactNode
  children: ReactNode
}

/** A part of a tab under its name. */
export function Section({ caption, action, children }: SectionProps) {
  return (
    <section className={styles.section} aria-label={caption}>
      <div className={styles.head}>
        <h3 className="caption">{caption}</h3>
        {action}
      </div>
      {children}
    </section>
  )
}

interface RowProps {
  title: ReactNode
  /** Under the title. */
  facts?: ReactNode
  actions?: ReactNode
  /** Below all of it, such as the text that the row opens to. */
  children?: ReactNode
}

export function Row({ title, facts, actions, children }: RowProps) {
  return (
    <li className={styles.row}>
      <div className={styles.title}>
        <span className="title">{title}</span>
        {facts && <span className={`value ${styles.facts}`}>{facts}</span>}
      </div>
      <div className={styles.actions}>{actions}</div>
      {children && <div className={styles.details}>{children}</div>}
    </li>
  )
}
