import { useEffect } from 'react'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { useRequest } from '../../../../shared/index.ts'

/** The search begins after a pause of this length in typing. */
const PAUSE_MS = 150

export interface Found {
  /** The words to which the ids belong. Both stay until there is another result. */
  readonly query: string
  readonly ids: ReadonlySet<string>
}

/** The tasks that contain every word of a query. They are searched again when tasks have been added. */
export function useFound(typed: string, count: number) {
  const query = typed.trim()
  const { value, error, again } = useRequest(async (): Promise<Found> => {
    const ids = query === '' ? [] : await window.tavik.tasks.find(DEFAULT_WS_ID, query)
    return { query, ids: new Set(ids) }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the answer depends on
  useEffect(() => {
    const timer = setTimeout(again, PAUSE_MS)
    return () => clearTimeout(timer)
  }, [query, count, again])
  return { found: value?.query ? value : null, error }
}
