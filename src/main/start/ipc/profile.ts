/*
 * Reads the chief agent's `User.md` anew at each request. Having no chief and failing to read give
 * the same answer, so a page can't tell them apart.
 */
import { handleOr } from '../../frame/messages/index.ts'
import { getChiefConfig } from '../../frame/settings/index.ts'
import { readAgentFile } from '../../records/agents/index.ts'

const NO_PROFILE = { exists: false, content: '' }

/** What the chief has noted about its user. */
export function registerProfileHandler(): void {
  handleOr(
    'profile:readUser',
    () => NO_PROFILE,
    () => {
      const { agentId } = getChiefConfig()
      return agentId ? { exists: true, content: readAgentFile(agentId, 'User.md') } : NO_PROFILE
    },
  )
}
