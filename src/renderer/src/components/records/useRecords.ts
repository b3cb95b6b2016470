import { createContext, useContext } from 'react'
import { DEFAULT_WS_ID } from '../../../../contract/workspace.ts'
import { useRequest } from '../../../shared/index.ts'

/** The records that several views share, read once when the working layout opens. */
export function useSharedRecords() {
  return {
    agents: useRequest(() => window.tavik.agents.list(DEFAULT_WS_ID)),
    providers: useRequest(() => window.tavik.providers.list()),
    /** Its `projectId` is the active project; null is the default workspace. */
    context: useRequest(() => window.tavik.context.get()),
  }
}

export const RecordsContext = createContext<ReturnType<typeof useSharedRecords> | null>(null)

export function useRecords() {
  const records = useContext(RecordsContext)
  if (!records) throw new Error('useRecords is for the parts of the working layout.')
  return records
}
