import type { AppEvent, AppEventType } from '../../../../../contract/index.ts'
import type { WorkState } from '../../../../shared/icons.tsx'

/** Only an end has a sign: what has begun is seen elsewhere while it lasts. */
const SENTENCES: Readonly<Record<AppEventType, readonly [title: string, state?: WorkState]>> = {
  TaskQueued: ['Task queued'],
  TaskStarted: ['Task started'],
  TaskCompleted: ['Task done', 'done'],
  TaskFailed: ['Task failed', 'failed'],
  TaskCancelled: ['Task cancelled', 'cancelled'],
  AgentSpawned: ['Agent added'],
  AgentUpdated: ['Agent changed'],
  AgentDeleted: ['Agent deleted'],
  MemorySet: ['Memory kept'],
  MemoryDeleted: ['Memory deleted'],
  ProviderAdded: ['Provider added'],
  ProviderRemoved: ['Provider removed'],
}

/** Ids of records, of which the first letters are enough to tell them apart. */
const IDS = ['taskId', 'agentId', 'providerId']

export function describeEvent({ type, payload }: AppEvent) {
  const [title, state] = SENTENCES[type] ?? [type]
  const details = Object.entries(payload)
    .filter(([, value]) => typeof value === 'string' || typeof value === 'number')
    .sort(([a], [b]) => Number(IDS.includes(a)) - Number(IDS.includes(b)))
    .map(([name, value]) => (IDS.includes(name) ? String(value).slice(0, 8) : String(value)))
    .filter(Boolean)
    .join(' · ')
  const { taskId } = payload
  return { title, state, details, taskId: typeof taskId === 'string' ? taskId : null }
}
