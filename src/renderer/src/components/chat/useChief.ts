import { useEffect } from 'react'
import { useRequest } from '../../../shared/index.ts'
import { useRecords } from '../records/useRecords.ts'

/** Whether there is a chief, and what it was called until lately. */
export function useChief() {
  const { agents } = useRecords()
  const config = useRequest(() => window.tavik.chief.getConfig())
  const renamed = useRequest(() => window.tavik.chief.renameNotice())

  // A chief can also be set up elsewhere, and then there is one agent more.
  const { again } = config
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again for each change of their number
  useEffect(() => void again(), [again, agents.value?.length])

  return {
    /** Undefined as long as nobody knows. */
    isMissing: config.value ? config.value.agentId === null : config.error ? false : undefined,
    error: config.error,
    formerName: renamed.value?.from ?? null,
    async again(): Promise<void> {
      await Promise.all([again(), agents.again()])
    },
  }
}
