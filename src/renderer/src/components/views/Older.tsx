import { useEffect, useRef } from 'react'
import { RegButton, useLatest } from '../../../shared/index.ts'
import { isBeingRead } from '../../lib/player/reading.ts'
import rows from './rows.module.css'

/** How many entries a long list shows at first, and how many are added at a time. */
export const PIECE = 200

interface OlderProps {
  regId: string
  surface: string
  /** Says what isn't shown yet. */
  children: string
  /** How many pixels before the end more entries are added. */
  near?: number
  onMore(): unknown
}

/**
 * Stands at the end of a list that isn't complete. More entries come when the user scrolls near or presses this, and
 * while the chief reads the page.
 */
export function Older({ regId, surface, children, near = 600, onMore }: OlderProps) {
  const row = useRef<HTMLLIElement>(null)
  const latest = useLatest(onMore)
  const isRead = isBeingRead.useValue()
  useEffect(() => {
    if (isRead) latest.current()
  }, [isRead, latest])
  useEffect(() => {
    const end = row.current
    if (!end) return
    const observer = new IntersectionObserver(([seen]) => seen?.isIntersecting && latest.current(), {
      root: end.parentElement,
      rootMargin: `${near}px`,
    })
    observer.observe(end)
    return () => observer.disconnect()
  }, [latest, near])

  return (
    <li ref={row} className={rows.older} aria-busy={isRead}>
      <RegButton regId={regId} surface={surface} className="button small" onClick={onMore}>
        {children}
      </RegButton>
    </li>
  )
}
