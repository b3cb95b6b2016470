/*
 * Lists the hired agents and opens two things for them: the files, below the list, and the wizard.
 * The tab only sets the wizard's target; `WizardShell`, which the drawer draws beside the tabs, is
 * where it appears. Both targets come from hooks that the drawer uses too, and it closes the files
 * when the Agents tab is chosen.
 */
import { useRef } from 'react'
import type { Agent } from '../../../../../../contract/index.ts'
import { ErrorLine, isOpenAfterPress, RegButton } from '../../../../../shared/index.ts'
import { settingsPalette } from '../../../../palette.ts'
import { AgentFilesPanel } from '../../../agentFiles/AgentFilesPanel.tsx'
import { roster } from '../../../records/roster.ts'
import { useRecords } from '../../../records/useRecords.ts'
import { useLostFocus } from '../../useLostFocus.ts'
import { AgentRow } from './AgentRow.tsx'
import styles from './Agents.module.css'
import { useEntered, useFilesTarget, useWizardTarget } from './targets.ts'

/** The tab in which agents are hired, edited and removed. System agents have a tab of their own. */
export function AgentsTab() {
  const { agents } = useRecords()
  const [wizardTarget, setWizardTarget] = useWizardTarget()
  const [entered] = useEntered()
  const [filesOf, setFilesOf] = useFilesTarget()
  const hire = useRef<HTMLButtonElement>(null)
  // Stays empty until the agents are read, so “No agents yet.” appears only for a list that was
  // read and has none.
  const workforce = agents.value && roster(agents.value).hired
  useLostFocus(hire, workforce?.length)
  // Found anew by its id at each drawing, so the panel gets the agent as last read, and closes
  // once that agent is deleted.
  const selected = workforce?.find(agent => agent.id === filesOf)

  /**
   * Opens the wizard. The chief can press these buttons while it is open, so what the user has entered there must not
   * be lost.
   */
  const openWizard = (target: 'new' | Agent) =>
    entered
      ? { ok: false, error: 'The user is still filling in an agent. It has to be saved or cancelled first.' }
      : setWizardTarget(target)

  // One id is kept for the open files, so opening those of one agent closes those of another.
  return (
    <>
      <ErrorLine>{agents.error}</ErrorLine>
      {workforce?.length === 0 && <p className="empty">No agents yet.</p>}
      <ul className="plain">
        {workforce?.map((agent, index) => (
          <AgentRow
            key={agent.id}
            agent={agent}
            index={index}
            selected={agent === selected}
            onFiles={event => setFilesOf(isOpenAfterPress(agent === selected, event) ? agent.id : null)}
            onEdit={() => openWizard(agent)}
          />
        ))}
      </ul>
      <RegButton
        regId="settings.agents.newAgent"
        surface="settings:agents"
        ref={hire}
        className={`button ${styles.hire} ${workforce?.length === 0 ? 'primary' : ''}`}
        aria-expanded={wizardTarget === 'new'}
        onClick={() => openWizard('new')}
      >
        + New Agent
      </RegButton>
      {selected && <AgentFilesPanel agent={selected} C={settingsPalette} />}
    </>
  )
}
