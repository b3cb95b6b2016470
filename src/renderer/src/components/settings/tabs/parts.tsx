import { type ReactNode, useEffect, useRef } from 'react'
import styles from './parts.module.css'

interface SectionProps {
  caption: string
  /** Buttons at the end of the caption's line. */
  action?: ReactNode
  /** The number of rows. When one is removed, the section gets the focus that its button had. */
  rows?: number
  children: ReactNode
}

/** A part of a tab, with a caption. */
export function Section({ caption, action, rows, children }: SectionProps) {
  const section = useRef<HTMLElement>(null)
  const before = useRef(rows)
  useEffect(() => {
    const isFewer = (rows ?? 0) < (before.current ?? 0)
    before.current = rows
    if (isFewer && document.activeElement === document.body) section.current?.focus({ preventScroll: true })
  }, [rows])
  return (
    <section ref={section} tabIndex={-1} className={styles.section} aria-label={caption}>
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
  /** Stands below the title. */
  facts?: ReactNode
  actions?: ReactNode
  /** Stands below everything else, such as the text that the row opens. */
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
