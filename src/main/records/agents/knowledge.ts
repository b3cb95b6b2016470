import type { TrustMode } from '../../../contract/index.ts'
import { appendToAgentFile } from './files.ts'

/** Adds an entry to an agent's knowledge, if the agent is autonomous. For any other, the user has to be asked. */
export function promoteToKnowledge(
  agentId: string,
  entry: string,
  trustMode: TrustMode,
): 'promoted' | 'needs_confirmation' {
  if (trustMode !== 'autonomous') return 'needs_confirmation'
  appendToAgentFile(agentId, 'Knowledge.md', entry)
  return 'promoted'
}
