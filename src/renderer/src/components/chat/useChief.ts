import { useRequest } from '../../../shared/index.ts'
import { useRecords } from '../layout/records.ts'

/** Whether there is a chief, and what it was called until lately. */
export function useChief() {
  const { agents } = useRecords()
  // It can also be set up elsewhere, and is then one agent more.
  const config = useRequest(() => window.tavik.chief.getConfig(), [agents.value?.length])
  const renamed = useRequest(() => window.tavik.chief.renameNotice())
  return {
    isMissing: config.value?.agentId === null,
    error: config.error,
    formerName: renamed.value?.from ?? null,
    async again(): Promise<void> {
      await Promise.all([config.again(), agents.again()])
    },
  }
}
