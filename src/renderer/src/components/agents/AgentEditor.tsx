/*
 * Shows the projects with a switch for each, which tells whether the agent works on it. Projects,
 * assignments and clients are read together by useAssignments. A switch calls assign, which stores
 * the change and then reads all three again, so the switches follow what is stored and no copy is
 * kept here. The close button and a press outside both end in onClose, and the list then removes
 * the panel.
 */
import { useEffect, useRef } from 'react'
import type { Agent, Project } from '../../../../contract/index.ts'
import { ErrorLine, Icon, RegButton, RegToggle, useLatest } from '../../../shared/index.ts'
import { useLayer } from '../layers/useLayer.ts'
import styles from './AgentEditor.module.css'
import { useAssignments } from './useAssignments.ts'

/** A panel beside an agent's card, in which the user chooses its projects. Every change is stored at once. */
export function AgentEditor({ agent, onClose }: { agent: Agent; onClose(): void }) {
  const panel = useRef<HTMLDivElement>(null)
  useLayer(panel, { onClose, holdsFocus: false })
  usePressOutside(onClose)
  // Until the lists are read, neither rows nor the hint to create a project are shown. The list of
  // agents uses the agent's identifier as this component's key, so another agent gets a new editor
  // with its own request.
  const { lists, error, assign } = useAssignments(agent.id)

  return (
    <div
      ref={panel}
      className={styles.editor}
      role="dialog"
      aria-label={`Projects of ${agent.name}`}
      tabIndex={-1}
      data-layer="menu"
      data-agent-editor
      data-tvk-read-surface="agentEditor"
    >
      <header className={styles.head}>
        <h2 className={`title cut ${styles.name}`} dir="auto">
          {agent.name}
        </h2>
        <RegButton
          regId="app.close-agent-editor"
          surface="app"
          label="Close"
          className="icon-button"
          onClick={onClose}
        >
          <Icon name="cross" size={16} />
        </RegButton>
      </header>
      <h3 className="caption">Works on</h3>
      <ErrorLine className={styles.error}>{error}</ErrorLine>
      {lists?.projects.length === 0 && (
        <p className={`empty ${styles.empty}`}>
          Create a project at the top of the window to assign <bdi>{agent.name}</bdi> to it.
        </p>
      )}
      {lists?.projects.map(project => (
        <ProjectRow
          key={project.id}
          project={project}
          client={lists.clients.get(project.clientId ?? '')}
          assigned={lists.assigned.has(project.id)}
          onAssign={assign}
        />
      ))}
      <p className="second">
        All else about <bdi>{agent.name}</bdi> is under Settings → Agents.
      </p>
    </div>
  )
}

interface ProjectRowProps {
  project: Project
  client: string | undefined
  assigned: boolean
  /**
   * Takes the wanted state, not a request to switch over.
   */
  onAssign(projectId: string, assigned: boolean): unknown
}

/**
 * The switch is drawn from the stored assignment, so after a refusal it stands as before.
 */
function ProjectRow({ project, client, assigned, onAssign }: ProjectRowProps) {
  const { id, name, color } = project
  return (
    <label className={styles.row} htmlFor={`project-${id}`}>
      <span className={styles.dot} style={{ backgroundColor: color ?? undefined }} />
      <span className={styles.project} title={name}>
        <bdi>{name}</bdi>
        {client && <span className="second">{client}</span>}
      </span>
      <RegToggle
        id={`project-${id}`}
        regId={`app.toggle.${id}`}
        surface="app"
        label={client ? `${client} → ${name}` : name}
        className="toggle"
        checked={assigned}
        onChange={event => onAssign(id, event.target.checked)}
      />
    </label>
  )
}

/**
 * Closes the editor when the user presses elsewhere. The agent's own card is left out, since its button also closes it.
 */
function usePressOutside(onPress: () => void) {
  // The list passes a new onClose with each of its renders. Through the ref the listener calls the
  // newest one without being added again.
  const press = useLatest(onPress)
  useEffect(() => {
    const look = ({ target }: PointerEvent) => {
      // Without data-edited here, a press on the card's pencil would close the editor at
      // pointerdown, and the click that follows would find it closed and open it again.
      if (!(target as Element).closest('[data-agent-editor], [data-edited]')) press.current()
    }
    document.addEventListener('pointerdown', look)
    return () => document.removeEventListener('pointerdown', look)
  }, [press])
}
