import { useRequest } from '../../../../shared/index.ts'
import { counted } from '../../../lib/wording.ts'
import { usableProviders } from '../telemetry/dispatch/send.ts'

interface EmptyMemoryProps {
  /** The number of results that will still become notes. */
  waiting: number
  /** Why the last one couldn't. */
  failure: string | undefined
  project: string | null
}

/** Says how the first note will come about. */
export function EmptyMemory({ waiting, failure, project }: EmptyMemoryProps) {
  const { value: missing } = useRequest(whatIsMissing)
  if (waiting > 0) {
    const results = `${counted(waiting, 'result waits', 'results wait')} to become notes.`
    if (missing) return `${results} ${missing} first.`
    return failure
      ? `${results} ${failure}`
      : `${results} A model sums them up; what fails is tried again within the hour.`
  }
  if (project) return `What your agents find out for ${project} is noted here; New note adds one of your own.`
  return 'Your agents’ results are noted here once they are done; New note adds one of your own.'
}

/** What the memory manager needs before it can write notes; null if nothing is missing. */
async function whatIsMissing(): Promise<string | null> {
  if (!(await window.tavik.memoryManager.getConfig())?.onboardingComplete) {
    return 'Set up the memory manager in Settings → Memory'
  }
  return (await usableProviders()).length > 0 ? null : 'Add a provider in Settings → Providers'
}
