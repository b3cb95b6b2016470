import type { ReactNode } from 'react'
import { useTasksAtWork, WorkContext } from './work.ts'

/**
 * Shares the tasks with all views. It is a component of its own, so that a change draws only those parts that show
 * them.
 */
export function WorkProvider({ children }: { children: ReactNode }) {
  return <WorkContext value={useTasksAtWork()}>{children}</WorkContext>
}
