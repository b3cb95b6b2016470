/*
 * Lists what has been deleted at the foot of the drop-down, behind a button that folds it out.
 * Deleted means archived here: the entries are still in the switcher's lists, and restoring one
 * sets its flag back to false. Whether the list is folded out is kept in the switcher and not in
 * this component.
 */
import { isOpenAfterPress, RegButton, RegClickable } from '../../../shared/index.ts'
import styles from './ProjectSwitcher.module.css'
import type { OpenSwitcher } from './useSwitcher.ts'

/** The deleted projects and clients, if there are any. */
export function Deleted({ switcher }: { switcher: OpenSwitcher }) {
  const { lists, showArchived: shown } = switcher
  // Projects and clients are filtered apart, since they are restored by different calls. A client
  // that was deleted with its two projects makes three rows, and the button says "Deleted (3)".
  const projects = lists.projects.filter(each => each.archived)
  const clients = lists.clients.filter(each => each.archived)
  const count = projects.length + clients.length
  // With nothing deleted, the button that folds out the list is left out too.
  if (count === 0) return null

  return (
    <div className={styles.deleted}>
      <RegClickable
        as="button"
        regId="projectSwitcher.show-archived"
        surface="projectSwitcher"
        className={styles.opener}
        aria-expanded={shown}
        onClick={event => switcher.setShowArchived(isOpenAfterPress(shown, event))}
      >
        {`${shown ? '▾' : '▸'} Deleted (${count})`}
      </RegClickable>
      {shown &&
        projects.map(({ id, name }) => (
          <div key={id} className={styles.row}>
            <s className={`cut ${styles.name}`} dir="auto">
              {name}
            </s>
            <RegButton
              regId={`projectSwitcher.restore.${id}`}
              surface="projectSwitcher"
              className="button small"
              label={`Restore ${name}`}
              title="Restore project"
              onClick={() => switcher.setProjectArchived(id, false)}
            >
              ↩ Restore
            </RegButton>
          </div>
        ))}
      {shown &&
        clients.map(({ id, name }) => (
          <div key={id} className={styles.row}>
            <span className={`cut ${styles.name}`} dir="auto">
              <s>{name}</s> <small>(client)</small>
            </span>
            <RegButton
              regId={`projectSwitcher.restore-client.${id}`}
              surface="projectSwitcher"
              className="button small"
              label={`Restore ${name}`}
              title="Restore client + its projects"
              onClick={() => switcher.setClientArchived(id, false)}
            >
              ↩ Restore
            </RegButton>
          </div>
        ))}
    </div>
  )
}
