import type { ReactNode } from 'react'
import styles from './Captioned.module.css'

/** A field under its name. The field has a label of its own for those who hear the page. */
export function Captioned({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <div className={styles.field}>
      <span className="caption" aria-hidden="true">
        {caption}
      </span>
      {children}
    </div>
  )
}
