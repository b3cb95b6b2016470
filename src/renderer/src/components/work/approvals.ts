import { useEffect, useMemo, useRef } from 'react'
import { useLatest, useRequest } from '../../../shared/index.ts'
import { oneAtATime, useWork, WAITING } from './work.ts'

/** Calls `again` when something new waits for the user's decision, or something was decided. */
export function useApprovalChanges(again: () => Promise<unknown>): void {
  const latest = useLatest(again)
  const readAgain = useMemo(() => oneAtATime(() => latest.current()), [latest])
  useEffect(() => window.tavik.approvals.onChanged(readAgain), [readAgain])

  const { tasks } = useWork()
  const steps = tasks
    .flatMap(({ id, status, meta }) => (WAITING.includes(status) ? `${id} ${meta.step?.corrected}` : []))
    .join()
  const known = useRef(steps)
  useEffect(() => {
    if (known.current === steps) return
    known.current = steps
    void readAgain()
  }, [steps, readAgain])
}

/** How many things wait for the user's decision. */
export function usePendingCount(): number {
  const count = useRequest(() => window.tavik.approvals.pendingCount())
  useApprovalChanges(count.again)
  return count.value ?? 0
}
