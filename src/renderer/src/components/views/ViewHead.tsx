import type { ReactNode } from 'react'

/** The heading of a view, with its buttons on the right. */
export function ViewHead({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <header className="head-row">
      <h2 className="title">{title}</h2>
      {children && <div className="push">{children}</div>}
    </header>
  )
}
