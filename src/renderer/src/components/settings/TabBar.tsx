import { useEffect, useRef, useState } from 'react'
import { Icon } from '../../../shared/icons.tsx'
import { RegButton } from '../../../shared/index.ts'
import styles from './TabBar.module.css'
import { tabs } from './tabs/index.ts'
import { walk } from './walk.ts'

interface TabBarProps {
  chosen: string
  onChoose(id: string): void
}

/** The tabs in one row. Arrow keys go along it; the chosen tab is the one stop of the Tab key. */
export function TabBar({ chosen, onChoose }: TabBarProps) {
  const row = useRef<HTMLDivElement>(null)
  const [hidden, setHidden] = useState({ before: false, after: false })

  const look = () => {
    const { scrollLeft = 0, clientWidth = 0, scrollWidth = 0 } = row.current ?? {}
    const before = scrollLeft > 1
    const after = scrollLeft + clientWidth < scrollWidth - 1
    setHidden(last => (last.before === before && last.after === after ? last : { before, after }))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the chosen tab is the one to bring into sight
  useEffect(() => {
    row.current?.querySelector('[aria-selected=true]')?.scrollIntoView?.({ inline: 'nearest' })
    look()
  }, [chosen])

  const page = (by: -1 | 1) => row.current?.scrollBy({ left: by * row.current.clientWidth * 0.8 })

  return (
    <div className={styles.bar}>
      <div
        ref={row}
        className={styles.row}
        role="tablist"
        aria-label="Settings"
        tabIndex={-1}
        onKeyDown={event => walk(event)}
        onScroll={look}
      >
        {tabs.map(({ id, label, regId = `settings.${id}` }) => (
          <RegButton
            key={id}
            regId={regId}
            surface="settings"
            role="tab"
            aria-selected={id === chosen}
            tabIndex={id === chosen ? 0 : -1}
            className={`tab ${styles.tab}`}
            onClick={() => onChoose(id)}
          >
            {label}
          </RegButton>
        ))}
      </div>
      {hidden.before && <More towards="left" onClick={() => page(-1)} />}
      {hidden.after && <More towards="right" onClick={() => page(1)} />}
    </div>
  )
}

/** For the mouse alone: the keyboard walks through the tabs themselves. */
function More({ towards, onClick }: { towards: 'left' | 'right'; onClick(): void }) {
  return (
    <RegButton
      regId={`settings.tabs-${towards}`}
      surface="settings"
      label={`More tabs, ${towards}`}
      tabIndex={-1}
      className={`${styles.more} ${styles[towards]}`}
      onClick={onClick}
    >
      <Icon name={towards} size={16} />
    </RegButton>
  )
}
