import type { ReactNode } from 'react'
import { RecordsContext, useSharedRecords } from './useRecords.ts'

/** Stands alone, so that records that are read again draw only what shows them, and a view that opens none of it. */
export function RecordsProvider({ children }: { children: ReactNode }) {
  return <RecordsContext value={useSharedRecords()}>{children}</RecordsContext>
}
