import { createContext, useContext } from 'react'
import type { Agent } from '../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../contract/workspace.ts'
import { useRequest } from '../../../shared/index.ts'
import { isLargePicture, shrinkPicture } from '../../lib/shrinkPicture.ts'

/** The records that several views share. They are read once, when the working layout opens. */
export function useSharedRecords() {
  return {
    agents: useRequest(async () =>
      Promise.all((await window.tavik.agents.list(DEFAULT_WS_ID)).map(withSmallPicture)),
    ),
    providers: useRequest(() => window.tavik.providers.list()),
    projects: useRequest(() => window.tavik.projects.list()),
    /** Its `projectId` is that of the active project; null means the default workspace. */
    context: useRequest(() => window.tavik.context.get()),
  }
}

/**
 * Makes an agent's stored picture smaller. Earlier versions stored photos as they came from the camera, which made
 * every reading of the agents slow.
 */
async function withSmallPicture(agent: Agent): Promise<Agent> {
  const { id, profile } = agent
  if (!profile.avatarUrl || !isLargePicture(profile.avatarUrl)) return agent
  try {
    const avatarUrl = await shrinkPicture(profile.avatarUrl)
    return (await window.tavik.agents.update(id, { profile: { ...profile, avatarUrl } })) ?? agent
  } catch (error) {
    console.warn(`[Agents] The picture of ${agent.name} stays as large as it is:`, error)
    return agent
  }
}

export const RecordsContext = createContext<ReturnType<typeof useSharedRecords> | null>(null)

export function useRecords() {
  const records = useContext(RecordsContext)
  if (!records) throw new Error('useRecords is for the parts of the working layout.')
  return records
}
