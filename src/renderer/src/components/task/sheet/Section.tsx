import type { ReactNode } from 'react'
import styles from './TaskDetailPanel.module.css'

interface SectionProps {
  readonly title: string
  /** The colour of the caption and of its mark. */
  readonly colour?: string
  /** Stands beside the caption. */
  readonly mark?: ReactNode
  readonly children: ReactNode
}

export function Section({ title, colour, mark, children }: SectionProps) {
  return (
    <section className={styles.section}>
      <h3 className={`caption ${styles.caption}`} style={{ color: colour }}>
        {title}
        {mark}
      </h3>
      {children}
    </section>
  )
}
