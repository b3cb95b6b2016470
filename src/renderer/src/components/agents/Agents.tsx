/*
 * Lists the agents, hired ones before system ones, and opens the editor for one of them. The
 * agents come from the shared records and their state from the work context. This component holds
 * one peeked and one edited identifier for the whole list, so opening another card or editor
 * replaces the last.
 */
import { memo, useState } from 'react'
import { ErrorLine, Icon, RegButton } from '../../../shared/index.ts'
import { InPieces } from '../controls/InPieces.tsx'
import { roster } from '../records/roster.ts'
import { useRecords } from '../records/useRecords.ts'
import { useWork } from '../work/work.ts'
import cardStyles from './AgentCard.module.css'
import { AgentCard } from './AgentCard.tsx'
import { AgentEditor } from './AgentEditor.tsx'
import styles from './Agents.module.css'
import { usePeek } from './usePeek.ts'

interface AgentsProps {
  /** Whether only the avatars are shown. An agent's card then opens beside its avatar. */
  folded: boolean
  onHire(): void
}

/** The list of all agents, at the left edge. */
export const Agents = memo(function Agents({ folded, onHire }: AgentsProps) {
  const { agents } = useRecords()
  const work = useWork()
  // Cards report the pointer in an unfolded list too, but peeked is passed on to them just while
  // the list is folded.
  const { peeked, peek, leave } = usePeek()
  const [editedId, edit] = useState<string | null>(null)

  const { hired, system } = roster(agents.value ?? [])
  // Looked up at each render, so the editor gets the agent's current data and disappears if the
  // agent leaves the list.
  const edited = agents.value?.find(agent => agent.id === editedId)
  // Agents that were read are still listed below the error line.
  const failed = agents.error ?? work.error

  return (
    <>
      <div className={`head-row ${styles.head}`} data-folded={folded || undefined}>
        {!folded && <h2 className="caption">Agents</h2>}
        <RegButton
          regId="app.spawn"
          surface="app"
          label="Hire an agent"
          className="icon-button"
          onClick={onHire}
        >
          <Icon name="plus" size={16} />
        </RegButton>
      </div>
      {failed && (
        <ErrorLine className={styles.line} title={failed}>
          <span hidden={folded}>The agents can’t be shown as they are now.</span>
        </ErrorLine>
      )}
      {agents.value && hired.length === 0 && (
        <p className={`empty ${styles.line}`} data-folded={folded || undefined}>
          Hire your first agent with the&nbsp;+ above.
        </p>
      )}
      <ul className={`plain ${styles.list} ${folded ? cardStyles.folded : ''}`}>
        <InPieces className={cardStyles.piece}>
          {[...hired, ...system].map(agent => (
            <AgentCard
              key={agent.id}
              agent={agent}
              {...work.of(agent.id)}
              peeked={folded && agent.id === peeked}
              edited={agent.id === editedId}
              onPeek={peek}
              onLeave={leave}
              onEdit={edit}
            />
          ))}
        </InPieces>
      </ul>
      {edited && <AgentEditor key={edited.id} agent={edited} onClose={() => edit(null)} />}
    </>
  )
})
