import { useEffect } from 'react'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { useRequest } from '../../../../shared/index.ts'

/** Who is still typing waits for no answer. */
const PAUSE_MS = 150

export interface Found {
  /** The answer is for these words, and stays until there is one for the next. */
  readonly query: string
  readonly ids: ReadonlySet<string>
}

/** The tasks that say every word of a query; looked for again when there are more of them. */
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
