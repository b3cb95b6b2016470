import { useEffect } from 'react'
import { useLatest, useRequest } from '../../../../shared/index.ts'

/** Reads again whenever anything of a curriculum may have changed. */
export function useTeachingChanges(again: () => unknown): void {
  const latest = useLatest(again)
  useEffect(() => window.tavik.education.onChanged(() => latest.current()), [latest])
}

/** Every curriculum in one line, and what is under way for them or has failed. */
export function useTeaching() {
  const { education } = window.tavik
  const read = useRequest(async () => {
    const [curricula, work] = await Promise.all([education.overview(), education.listWork()])
    return { curricula, work }
  })
  useTeachingChanges(read.again)
  // Nobody else tells how a study goes.
  const latest = useLatest(read.again)
  useEffect(() => window.tavik.workflows.onEvent(() => void latest.current()), [latest])
  return read
}

/**
 * Work that outlasts the view. It answers once it has begun, or with why it can't: the refusal comes before the answer
 * to a question that is asked later. Why it failed in the end stands in the list of work.
 */
export async function begun(work: Promise<unknown>): Promise<unknown> {
  work.catch(() => undefined)
  return Promise.race([work, window.tavik.education.listWork()])
}
