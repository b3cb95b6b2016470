import { useRequest } from '../../../../shared/index.ts'
import { counted } from '../../../lib/wording.ts'

interface EmptyMemoryProps {
  /** Results that nobody has made notes of yet. */
  waiting: number
  project: string | null
}

/** How the first note comes about. */
export function EmptyMemory({ waiting, project }: EmptyMemoryProps) {
  const { value: missing } = useRequest(whatIsMissing)
  if (waiting > 0 && missing) {
    return `${counted(waiting, 'result waits', 'results wait')} to become notes. ${missing}, and they are noted at the next start.`
  }
  if (project) return `What your agents find out for ${project} is noted here; New note adds one of your own.`
  return 'Your agents’ results are noted here once they are done; New note adds one of your own.'
}

/** What the memory manager needs before it can write; null when it has all of that. */
async function whatIsMissing(): Promise<string | null> {
  const { memoryManager, providers } = window.tavik
  if (!(await memoryManager.getConfig())?.onboardingComplete) {
    return 'Set up the memory manager in Settings → Memory'
  }
  const provider = (await providers.list()).find(({ vendor }) => vendor === 'anthropic')
  if (provider && (await providers.hasKey(provider.id))) return null
  return 'Add an Anthropic provider with its key in Settings → Providers'
}
