import type { ReactNode } from 'react'
import { RecordsContext, useSharedRecords } from './useRecords.ts'

/**
 * Shares the records with all views. It is a component of its own, so that a change draws only those parts that show
 * them.
 */
export function RecordsProvider({ children }: { children: ReactNode }) {
  return <RecordsContext value={useSharedRecords()}>{children}</RecordsContext>
}
