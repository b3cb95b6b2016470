/*
 * Draws the open list of the switcher: the default workspace, the personal projects, the clients
 * with their projects, and at the end what has been deleted. It holds no state of its own. What is
 * open, typed or edited comes from the switcher, and clicks go back to it as calls. ClientSection
 * repeats the pattern of the personal projects for one client, with rows and a form for a new one.
 */
import { useRef } from 'react'
import type { Client } from '../../../../contract/index.ts'
import { ErrorLine, Icon, RegButton, RegClickable } from '../../../shared/index.ts'
import { useLayer } from '../layers/useLayer.ts'
import { Deleted } from './Deleted.tsx'
import { NewEntry } from './NewEntry.tsx'
import { ProjectRow } from './ProjectRow.tsx'
import styles from './ProjectSwitcher.module.css'
import type { PartProps } from './useSwitcher.ts'

/**
 * Expects lists that have been loaded. ProjectSwitcher mounts it only while the list is open, and
 * passes the lists in after its own check for null.
 */
export function DropDown({ switcher, C }: PartProps) {
  const { lists, error } = switcher
  const list = useRef<HTMLDivElement>(null)
  // Shared by the layer and by the button around the list, so both ways of closing do the same.
  const close = () => switcher.setOpen(false)
  useLayer(list, { onClose: close })

  const clients = lists.clients.filter(each => !each.archived)
  // A project without a client is personal. Those with a client are drawn in that client's
  // section, and the archived ones are left to Deleted.
  const personal = lists.projects.filter(each => !each.archived && each.clientId === null)
  // No active project means the default workspace, so its row is marked and choosing it passes
  // null.
  const atDefault = switcher.activeProjectId === null

  // The button around the list is out of the Tab order, while the list itself can take the focus
  // from code. The forms for a new project share one value, showNewProject: it is 'personal' or a
  // client's id, so opening one of them closes another.
  return (
    <>
      <RegClickable
        regId="projectSwitcher.open"
        surface="projectSwitcher"
        label="Close the project list"
        className={styles.around}
        tabIndex={-1}
        onClick={close}
      />
      <div
        ref={list}
        className={styles.list}
        tabIndex={-1}
        data-layer="menu"
        data-opener="projectSwitcher.toggle-open"
      >
        <ErrorLine className={styles.error}>{error}</ErrorLine>
        <div className={styles.row} style={{ backgroundColor: atDefault ? `${C.accent}22` : undefined }}>
          <RegClickable
            as="button"
            regId="projectSwitcher.default-workspace"
            surface="projectSwitcher"
            className={styles.choice}
            selected={atDefault}
            aria-current={atDefault}
            onClick={() => switcher.choose(null)}
          >
            ⬡ {lists.home}
          </RegClickable>
        </div>

        <h3 className={`caption ${styles.heading}`}>PERSONAL PROJECTS</h3>
        {personal.map(project => (
          <ProjectRow key={project.id} project={project} switcher={switcher} C={C} />
        ))}
        <NewEntry
          switcher={switcher}
          ids={['new-personal-project', 'project-name', 'add']}
          caption="+ New personal project"
          placeholder="Project name…"
          open={switcher.showNewProject === 'personal'}
          onOpen={() => switcher.setShowNewProject('personal')}
          onAdd={() => switcher.addProject(null)}
        />

        <h3 className={`caption ${styles.heading}`}>CLIENTS</h3>
        {clients.map(client => (
          <ClientSection key={client.id} client={client} switcher={switcher} C={C} />
        ))}
        <NewEntry
          switcher={switcher}
          ids={['new-client', 'client-name', 'add-3']}
          caption="+ New client"
          placeholder="Client name…"
          open={switcher.showNewClient}
          onOpen={() => switcher.setShowNewClient(true)}
          onAdd={switcher.addClient}
        />
        <Deleted switcher={switcher} />
      </div>
    </>
  )
}

function ClientSection({ client, switcher, C }: PartProps & { client: Client }) {
  // A project with the clientId 'a' appears under client 'a' alone. A client without projects
  // still gets its heading and the button for a new one.
  const projects = switcher.lists.projects.filter(each => !each.archived && each.clientId === client.id)
  // A client without a colour has null there. That becomes undefined, so no inline colour is set
  // and the style sheet decides.
  return (
    <section aria-label={client.name}>
      <div className={styles.row}>
        <span className={styles.client}>
          <span className={styles.dot} style={{ backgroundColor: client.color ?? undefined }} />
          <span className="cut" dir="auto">
            {client.name}
          </span>
        </span>
        <RegButton
          regId={`projectSwitcher.delete-client.${client.id}`}
          surface="projectSwitcher"
          className="icon-button"
          label={`Delete ${client.name}`}
          title="Delete client + its projects (restorable)"
          onClick={() => switcher.setClientArchived(client.id, true)}
        >
          <Icon name="bin" size={16} />
        </RegButton>
      </div>
      <div className={styles.indented}>
        {projects.map(project => (
          <ProjectRow key={project.id} project={project} switcher={switcher} C={C} />
        ))}
        <NewEntry
          switcher={switcher}
          ids={['new-project', 'project-name-2', 'add-2']}
          caption="+ New project"
          placeholder="Project name…"
          open={switcher.showNewProject === client.id}
          onOpen={() => switcher.setShowNewProject(client.id)}
          onAdd={() => switcher.addProject(client.id)}
        />
      </div>
    </section>
  )
}
