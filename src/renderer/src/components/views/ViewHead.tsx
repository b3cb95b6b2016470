import type { ReactNode } from 'react'

/** The head row of a view; what can be done there stands at its right. */
export function ViewHead({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <header className="head-row">
      <h2 className="title">{title}</h2>
      {children && <div className="push">{children}</div>}
    </header>
  )
}
