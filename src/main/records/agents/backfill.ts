import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { scaffoldAgentFolder } from './scaffold.ts'
import { listAgents } from './store.ts'

/**
 * Creates missing folders and files of agents. This runs at every start, since the workspace can come from an earlier
 * version or have lost files.
 */
export function backfillAgentFolders(): void {
  const agents = listAgents(DEFAULT_WS_ID)
  for (const { id, name } of agents) scaffoldAgentFolder(id, name)
  if (agents.length > 0) console.log(`[App] Backfilled agent folders for ${agents.length} agent(s)`)
}
