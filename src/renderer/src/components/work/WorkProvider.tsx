import type { ReactNode } from 'react'
import { useTasksAtWork, WorkContext } from './work.ts'

/** Stands alone, so that the look at the tasks each second draws only what shows them. */
export function WorkProvider({ children }: { children: ReactNode }) {
  return <WorkContext value={useTasksAtWork()}>{children}</WorkContext>
}
