import { useEffect } from 'react'
import { useLatest, useRequest } from '../../../../shared/index.ts'

/** Calls `again` whenever something about a subject may have changed. */
export function useTeachingChanges(again: () => unknown): void {
  const latest = useLatest(again)
  useEffect(() => window.tavik.education.onChanged(() => latest.current()), [latest])
}

/** All subjects in short form, with the work that is under way for them or has failed. */
export function useTeaching() {
  const { education } = window.tavik
  const read = useRequest(async () => {
    const [curricula, work] = await Promise.all([education.overview(), education.listWork()])
    return { curricula, work }
  })
  useTeachingChanges(read.again)
  // Studies run as workflows, and only these report how they go on.
  const latest = useLatest(read.again)
  useEffect(() => window.tavik.workflows.onEvent(() => void latest.current()), [latest])
  return read
}

/**
 * Begins work that takes longer than the view may be open. It resolves once the work has begun, which is told as a change,
 * or rejects if it can't begin. If the work fails later, the list of work says why.
 */
export function untilBegun(work: Promise<unknown>): Promise<unknown> {
  const { promise: begun, resolve } = Promise.withResolvers<void>()
  const leave = window.tavik.education.onChanged(resolve)
  return Promise.race([work, begun]).finally(leave)
}
