import { useState } from 'react'
import type { AgentTrustStats, TrustEvidence, TrustMode } from '../../../../contract/index.ts'
import { isFailure, isOpenAfterPress, useAction } from '../../../shared/index.ts'
import { useRefresh } from '../../lib/useRefresh.ts'

export interface Trust {
  readonly stats: AgentTrustStats
  /** How many tasks the agent has finished, with those that nobody was asked about. */
  readonly done: number
  /** The user's last decision about the agent. */
  readonly last: TrustEvidence | undefined
}

/** What an agent's trust level is based on. It is read when the card is opened, and then kept up to date. */
export function useTrust(agentId: string) {
  const [expanded, setExpanded] = useState(false)
  const [trust, setTrust] = useState<Trust | null>(null)
  const { run, error } = useAction(async () => setTrust(await readTrust(agentId)))
  const choice = useAction(async (mode: TrustMode) => {
    const answer = await window.tavik.agents.setTrustMode({ agentId, mode })
    return isFailure(answer) ? answer : run()
  })

  // Tasks can be too short to be seen at work, and the user may judge them later. So this is read at regular times.
  useRefresh(() => expanded && run(), 2)

  return {
    expanded,
    trust,
    error: choice.error ?? error,
    choose: choice.run,
    /** Opens or closes the card. The answer waits until the data is there, or the chief would read an empty card. */
    async toggle(event: { readonly nativeEvent?: unknown }) {
      const open = isOpenAfterPress(expanded, event)
      const answer = open ? await run() : undefined
      setExpanded(open)
      return answer
    },
  }
}

async function readTrust(agentId: string): Promise<Trust> {
  const { agents, governance } = window.tavik
  const [stats, agent, [last]] = await Promise.all([
    agents.getTrustStats(agentId),
    agents.get(agentId),
    governance.listTrustEvidenceForAgent(agentId, 1),
  ])
  if (!stats) throw new Error('The trust record can’t be read now. Open it again in a moment.')
  return { stats, done: Math.max(stats.tasksCompleted, agent?.meta.tasksCompleted ?? 0), last }
}
