/*
 * Shows one project of the list, either as a row to choose, rename or delete it, or as a form for
 * its new name. The pencil puts the id and the present name into the switcher's editing state,
 * which turns this row into the form. Typing changes that copy, and the project keeps its name
 * until the form is confirmed.
 */
import type { Project } from '../../../../contract/index.ts'
import { Icon, RegButton, RegClickable } from '../../../shared/index.ts'
import { NameForm } from './NameForm.tsx'
import styles from './ProjectSwitcher.module.css'
import type { PartProps } from './useSwitcher.ts'

export function ProjectRow({ project, switcher, C }: PartProps & { project: Project }) {
  const { id, name } = project
  const { editing } = switcher
  // The state holds a single id, so starting to rename another project ends the form here.
  if (editing?.id === id) {
    return (
      <NameForm
        openerId={`edit.${id}`}
        fieldId={`rename.${id}`}
        buttonId={`rename-save.${id}`}
        button="Save"
        label="Project name"
        value={editing.name}
        onType={typed => switcher.setEditing({ id, name: typed })}
        onSubmit={switcher.rename}
      />
    )
  }

  const active = switcher.activeProjectId === id
  // Adding 22 to a six-digit hex colour makes it about 13% opaque: #00E5FF becomes #00E5FF22. An
  // accent in another notation would not work here.
  return (
    <div className={styles.row} style={{ backgroundColor: active ? `${C.accent}22` : undefined }}>
      <RegClickable
        as="button"
        regId={`projectSwitcher.select.${id}`}
        surface="projectSwitcher"
        className={styles.choice}
        selected={active}
        aria-current={active}
        onClick={() => switcher.choose(id)}
      >
        {project.clientId === null && (
          <span className={styles.dot} style={{ backgroundColor: project.color ?? undefined }} />
        )}
        <span className="cut" dir="auto">
          {name}
        </span>
      </RegClickable>
      <RegButton
        regId={`projectSwitcher.edit.${id}`}
        surface="projectSwitcher"
        className="icon-button"
        label={`Rename ${name}`}
        title="Rename"
        onClick={() => switcher.setEditing({ id, name })}
      >
        <Icon name="pencil" size={16} />
      </RegButton>
      <RegButton
        regId={`projectSwitcher.delete.${id}`}
        surface="projectSwitcher"
        className="icon-button"
        label={`Delete ${name}`}
        title="Delete (restorable)"
        onClick={() => switcher.setProjectArchived(id, true)}
      >
        <Icon name="bin" size={16} />
      </RegButton>
    </div>
  )
}
