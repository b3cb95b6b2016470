import { useState } from 'react'
import type { AgentTrustStats, TrustEvidence, TrustMode } from '../../../../contract/index.ts'
import { isFailure, toggled, useAction } from '../../../shared/index.ts'
import { useRefresh } from '../../lib/useRefresh.ts'

export interface Trust {
  readonly stats: AgentTrustStats
  /** All that the agent has finished, also what nobody was asked about. */
  readonly done: number
  /** What the user decided last about the agent. */
  readonly last: TrustEvidence | undefined
}

/** The evidence behind an agent's trust level: read when the card expands, and kept up to date. */
export function useTrust(agentId: string) {
  const [expanded, setExpanded] = useState(false)
  const [trust, setTrust] = useState<Trust | null>(null)
  const { run, error } = useAction(async () => setTrust(await readTrust(agentId)))
  const choice = useAction(async (mode: TrustMode) => {
    const answer = await window.tavik.agents.setTrustMode({ agentId, mode })
    return isFailure(answer) ? answer : run()
  })

  // Short work is over before anyone sees it run, and the user judges it later.
  useRefresh(() => expanded && run(), 2)

  return {
    expanded,
    trust,
    error: choice.error ?? error,
    choose: choice.run,
    /** Answers once the evidence is there, so that the chief reads it and not an empty card. */
    async toggle(event: { readonly nativeEvent?: unknown }) {
      const open = toggled(expanded, event)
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
