/*
 * Draws one button for each view, in the order of `viewNames`, and one for the settings at the
 * foot. It keeps no state: the caller passes in the view that is shown, and a press only calls
 * back.
 */
import type { ComponentType } from 'react'
import { Icon, type IconName, RegButton } from '../../../shared/index.ts'
import { type ViewName, viewNames, views } from '../views/index.ts'
import styles from './Navigation.module.css'

interface NavigationProps {
  shown: ViewName
  onShow(view: ViewName): void
  onOpenSettings(): void
}

export function Navigation({ shown, onShow, onOpenSettings }: NavigationProps) {
  return (
    <nav className={styles.navigation} aria-label="Views">
      {viewNames.map(name => (
        <Entry
          key={name}
          regId={`app.play-click-3.${name}`}
          {...views[name]}
          current={name === shown}
          onClick={() => onShow(name)}
        />
      ))}
      <div className={styles.foot}>
        <Entry regId="app.openSettings" icon="gear" label="Settings" onClick={onOpenSettings} />
      </div>
    </nav>
  )
}

/**
 * Icon, label and badge of a view come from its entry in `views`, which is spread into these
 * props.
 */
interface EntryProps {
  regId: string
  icon: IconName
  label: string
  badge?: ComponentType
  current?: boolean
  onClick(): void
}

/**
 * `current` marks the button for assistive technology and also sets `data-first-focus`, so
 * `enterPane` lands on the shown view's button. The settings entry leaves it out and is never
 * current.
 */
function Entry({ regId, icon, label, badge: Badge, current = false, onClick }: EntryProps) {
  return (
    <RegButton
      regId={regId}
      surface="app"
      label={label}
      className={current ? `lamp ${styles.entry}` : styles.entry}
      // The button is named by its text, which also says how much is waiting there.
      aria-label={undefined}
      aria-current={current ? 'page' : undefined}
      data-first-focus={current || undefined}
      onClick={onClick}
    >
      <Icon name={icon} />
      <span>
        {label}
        {Badge && <Badge />}
      </span>
    </RegButton>
  )
}
