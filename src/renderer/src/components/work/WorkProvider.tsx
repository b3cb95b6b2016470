import type { ReactNode } from 'react'
import { useTasksAtWork, WorkContext } from './work.ts'

/** Stands alone, so that a task that changes draws only what shows it. */
export function WorkProvider({ children }: { children: ReactNode }) {
  return <WorkContext value={useTasksAtWork()}>{children}</WorkContext>
}
