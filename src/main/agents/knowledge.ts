import type { TrustMode } from '../../contract/index.ts'
import { appendToAgentFile } from './files.ts'

/** Only an autonomous agent adds to its own knowledge; for any other the user has to be asked. */
export function promoteToKnowledge(
  agentId: string,
  entry: string,
  trustMode: TrustMode,
): 'promoted' | 'needs_confirmation' {
  if (trustMode !== 'autonomous') return 'needs_confirmation'
  appendToAgentFile(agentId, 'Knowledge.md', entry)
  return 'promoted'
}
