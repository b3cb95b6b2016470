/*
 * Draws one agent with buttons for its files, its editing and its deletion. Files and editing are
 * left to the parent, which knows what is open; the deletion is handled here through `useRemoval`.
 * Its `run` starts from the button, while its question and error are drawn inside the row. The row
 * itself leaves the list only when the shared records are read again.
 */
import type { Agent } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, type RegButtonProps } from '../../../../../shared/index.ts'
import { Avatar } from '../../../agents/Avatar.tsx'
import { useRecords } from '../../../records/useRecords.ts'
import { useRemoval, workOf } from '../useRemoval.tsx'
import styles from './Agents.module.css'

interface AgentRowProps {
  agent: Agent
  index: number
  /** Whether the agent's files are open. */
  selected: boolean
  /**
   * Gets the press event, because the tab needs it to decide whether the files are open
   * afterwards.
   */
  onFiles: RegButtonProps['onClick']
  onEdit(): unknown
}

export function AgentRow({ agent, index, selected, onFiles, onEdit }: AgentRowProps) {
  const { agents } = useRecords()
  const { id, name, role } = agent
  // Has the same `regId` as the Delete button; the button that confirms adds `.confirm` to it.
  const removal = useRemoval({
    kind: 'agent',
    id,
    name,
    regId: `settings.delete.${id}`,
    action: 'Delete',
    fate: (
      <>
        <strong>{name} can’t be brought back:</strong> what it is, may use and has earned in trust is deleted.
        Its tasks and their results stay. Its files stay in the workspace’s folder, but no agent reads them.
      </>
    ),
    async remove() {
      // Asked for when the removal runs, not when the row is drawn, as an agent's work changes in
      // between.
      const atWork = await workOf(id)
      // Comes before the deletion, so that no work goes on for an agent that is gone. If one
      // cancelling fails, the agent is not deleted.
      await Promise.all(atWork.map(work => window.tavik.ai.cancel(work.id)))
      await window.tavik.agents.delete(id)
      // Reads the agents for all views that share the records, not just for this list.
      await agents.again()
    },
  })

  return (
    <li
      className={styles.row}
      data-selected={selected || undefined}
      // The first rows appear one after the other. Those further down are out of sight, and don't wait any longer.
      style={{ animationDelay: `${Math.min(index, 10) * 50}ms` }}
    >
      <Avatar agent={agent} />
      <div className={styles.text} title={`${name}\n${role.jobTitle} · ${role.department}`}>
        <span className="title cut" dir="auto">
          {name}
        </span>
        <span className="second cut" dir="auto">
          {role.jobTitle} · {role.department}
        </span>
      </div>
      <RegButton
        regId={`settings.files.${id}`}
        surface="settings"
        aria-label={`Files of ${name}`}
        aria-expanded={selected}
        className={`button small ${selected ? styles.open : ''}`}
        onClick={onFiles}
      >
        Files
      </RegButton>
      <RegButton
        regId={`settings.edit.${id}`}
        surface="settings"
        aria-label={`Edit ${name}`}
        className="button small"
        onClick={onEdit}
      >
        Edit
      </RegButton>
      <RegButton
        regId={`settings.delete.${id}`}
        surface="settings"
        aria-label={`Delete ${name}`}
        className="button small destructive bare"
        onClick={removal.run}
      >
        Delete
      </RegButton>
      {removal.error && (
        <div className={styles.error}>
          <ErrorLine>{removal.error}</ErrorLine>
        </div>
      )}
      {removal.question}
    </li>
  )
}
