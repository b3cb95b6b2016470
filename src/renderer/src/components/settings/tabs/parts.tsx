import type { ReactNode } from 'react'
import styles from './parts.module.css'

interface SectionProps {
  caption: string
  children: ReactNode
}

/** A part of a tab under its name. */
export function Section({ caption, children }: SectionProps) {
  return (
    <section className={styles.section} aria-label={caption}>
      <h3 className="caption">{caption}</h3>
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
