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
  ArtifactsMoved: ['Results without a task set aside'],
}

/** They say nothing to a person. */
const IDS = ['taskId', 'agentId', 'providerId']

/** `request` is what the event's task is to do. */
export function describeEvent({ type, payload }: AppEvent, request: string | undefined) {
  const [title, state] = SENTENCES[type] ?? [type]
  const told = Object.entries(payload)
    .filter(([name, value]) => !IDS.includes(name) && ['string', 'number'].includes(typeof value))
    .map(([, value]) => String(value))
  const { taskId } = payload
  const details = [request, ...told]
  return { title, state, details, taskId: typeof taskId === 'string' ? taskId : null }
}
