import { type ReactNode, useEffect, useRef, useState } from 'react'
import { Icon, RegButton } from '../../../shared/index.ts'
import styles from './TabRow.module.css'
import { walkByArrows } from './walk.ts'

interface TabRowProps {
  /** What a screen reader calls it. */
  label: string
  /** Begins the ids of the arrows. */
  regId: string
  surface: string
  /** The chosen tab is brought into sight whenever this changes. */
  chosen: unknown
  className?: string
  children: ReactNode
}

/** How wide the arrows are that lie over the row. */
const ARROW = 40

/** The least that must be seen of a tab's name, in pixels, to know which one it is. */
const NAME = 24

/** Tabs in one row, with an arrow where there are more of them. The arrow keys go along it. */
export function TabRow({ label, regId, surface, chosen, className = '', children }: TabRowProps) {
  const row = useRef<HTMLDivElement>(null)
  const [hidden, setHidden] = useState({ before: false, after: false })

  const look = () => {
    const { scrollLeft = 0, clientWidth = 0, scrollWidth = 0 } = row.current ?? {}
    const before = scrollLeft > 1
    const after = scrollLeft + clientWidth < scrollWidth - 1
    setHidden(last => (last.before === before && last.after === after ? last : { before, after }))
    const start = (row.current?.getBoundingClientRect().left ?? 0) + (before ? ARROW : 0)
    for (const part of row.current?.children ?? []) {
      const tab = part.querySelector('[role=tab]')?.getBoundingClientRect()
      part.toggleAttribute('data-nameless', before && tab !== undefined && tab.right < start + NAME)
    }
  }
  const bring = () => {
    const seen = row.current?.getBoundingClientRect()
    const tab = row.current?.querySelector('[aria-selected=true]')?.getBoundingClientRect()
    if (!seen || !tab) return
    const before = tab.left - ARROW - seen.left
    const after = tab.right + ARROW - seen.right
    row.current?.scrollBy?.({ left: before < 0 ? before : Math.max(after, 0) })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the chosen tab is the one to bring into sight
  useEffect(() => {
    bring()
    window.addEventListener('resize', bring)
    return () => window.removeEventListener('resize', bring)
  }, [chosen])
  // Tabs come and go, and change their names.
  useEffect(() => {
    look()
    window.addEventListener('resize', look)
    return () => window.removeEventListener('resize', look)
  })

  const page = (by: -1 | 1) => row.current?.scrollBy({ left: by * row.current.clientWidth * 0.8 })
  const more = { regId, surface }

  return (
    <div className={`${styles.bar} ${className}`}>
      <div
        ref={row}
        className={styles.row}
        role="tablist"
        aria-label={label}
        tabIndex={-1}
        onKeyDown={event => walkByArrows(event, 'tab')}
        onScroll={look}
      >
        {children}
      </div>
      {hidden.before && <More {...more} towards="left" onClick={() => page(-1)} />}
      {hidden.after && <More {...more} towards="right" onClick={() => page(1)} />}
    </div>
  )
}

interface MoreProps extends Pick<TabRowProps, 'regId' | 'surface'> {
  towards: 'left' | 'right'
  onClick(): void
}

/** An arrow for the mouse alone, since the keyboard walks through the tabs themselves. */
function More({ regId, surface, towards, onClick }: MoreProps) {
  return (
    <RegButton
      regId={`${regId}-${towards}`}
      surface={surface}
      label={`More tabs, ${towards}`}
      tabIndex={-1}
      className={`${styles.more} ${styles[towards]}`}
      onClick={onClick}
    >
      <Icon name={towards} size={16} />
    </RegButton>
  )
}
