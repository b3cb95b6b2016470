/*
 * Draws the button that names the current client and project, and below it the list while that is
 * open. All state comes from useSwitcher, except for the active project, which the parent passes
 * in. Until the lists have arrived there is only a loading text, and no control to press.
 */
import { useRef } from 'react'
import { Icon, isOpenAfterPress, RegButton } from '../../../shared/index.ts'
import type { Palette } from '../../palette.ts'
import { usePressBeside } from '../layers/beside.ts'
import { DropDown } from './DropDown.tsx'
import styles from './ProjectSwitcher.module.css'
import { type SwitcherProps, useSwitcher } from './useSwitcher.ts'

/** Shows for whom and on what the user works, and lets them choose something else. */
export function ProjectSwitcher({ C, ...props }: SwitcherProps & { C: Pick<Palette, 'accent'> }) {
  const switcher = useSwitcher(props)
  const { lists, open, setOpen } = switcher
  // Encloses both the button and the list, so a press in either is not one beside them.
  const anchor = useRef<HTMLDivElement>(null)
  usePressBeside(anchor, open, () => setOpen(false))
  // Has to stay below the hooks, since React needs the same ones in every render.
  if (!lists) return <span className={styles.loading}>⬡ Loading…</span>

  const project = lists.projects.find(each => each.id === props.activeProjectId)
  // Without a project the id sought is undefined, which matches no client, so the name stands
  // alone.
  const client = lists.clients.find(each => each.id === project?.clientId)
  const name = project?.name ?? lists.home

  return (
    <div ref={anchor} className={styles.anchor}>
      <RegButton
        regId="projectSwitcher.toggle-open"
        surface="projectSwitcher"
        className={styles.toggle}
        aria-expanded={open}
        title={client ? `${client.name} → ${name}` : name}
        onClick={event => setOpen(isOpenAfterPress(open, event))}
      >
        <span className={styles.dot} style={{ backgroundColor: project?.color ?? C.accent }} />
        <span className={styles.names}>
          {client && (
            <span className={`cut ${styles.of}`} dir="auto">
              {client.name}
            </span>
          )}
          {client && ' → '}
          <span className="cut" dir="auto">
            {name}
          </span>
        </span>
        <Icon name="down" size={12} />
      </RegButton>
      {open && <DropDown switcher={{ ...switcher, lists }} C={C} />}
    </div>
  )
}
