/*
 * Keeps the stored task, the session log and the live stream in step while something is made. A
 * request becomes a task first, and `startWork` hands back a `Work` that the caller keeps and
 * passes on to either `recordMedia` or `recordMediaFailure`. Both of these close the task through
 * `end` and then send the last chunk of its stream. Videos take another branch at nearly every
 * step, so a change for one kind has to be checked against the other.
 */
import type { Agent, MediaRequest, Task, TaskStatus, VideoRequest } from '../../../contract/index.ts'
import { addEvent } from '../../frame/events/index.ts'
import { db, sessionLog } from '../../frame/storage/index.ts'
import { incrementAgentTaskCount } from '../../records/agents/index.ts'
import { createTask, endTask, updateTask } from '../../records/tasks/index.ts'
import { broadcastStreamChunk } from '../dispatch/index.ts'
import type { MediaKind } from './kinds.ts'

/**
 * One request for media under way. The record of a video differs from the others': its live text shows the progress,
 * its result is where a failure is told, and it has no times.
 */
export interface Work {
  readonly kind: MediaKind
  readonly agent: Agent
  readonly taskId: string
  readonly request: VideoRequest
}

export interface Media {
  readonly bytes: Buffer
  readonly provider: string
  readonly model: string
}

const now = () => new Date().toISOString()

export function newMediaTask(
  agent: Agent,
  request: MediaRequest,
  outputType: string,
  status: TaskStatus,
): Task {
  // The record keeps the whole request, so that the user can have it tried again.
  const { agentId: _, instruction, projectId = null, ...details } = request
  // In `meta` the request's own details come first, so the three fields after them win if names
  // clash. An `outputType` of `image` gives `image-generation` as `providerUsed`.
  return createTask({
    workspaceId: agent.workspaceId,
    agentId: agent.id,
    agentName: agent.name,
    agentColor: agent.color,
    text: instruction,
    projectId,
    status,
    meta: { ...details, isDraft: status === 'draft', providerUsed: `${outputType}-generation`, outputType },
  })
}

export function startWork(kind: MediaKind, agent: Agent, request: VideoRequest): Work {
  const isVideo = kind.name === 'video'
  const { id: taskId } = newMediaTask(agent, request, kind.name, isVideo ? 'running' : 'pending')
  const work = { kind, agent, taskId, request }
  // A video's task is created as running. The others begin as pending, and this second write gives
  // them their start time.
  if (!isVideo) updateTask(taskId, { status: 'running', startedAt: now() })
  const type = request.sourceImagePath ? 'image-to-video' : 'text-to-video'
  log(work, 'STARTED', { taskId: taskId.slice(0, 8), ...(isVideo && { type }) })
  return work
}

export function recordMedia(work: Work, media: Media, artifactPath: string): void {
  const { kind, agent, taskId, request } = work
  const { provider } = media
  const result = `[Generated ${kind.name}]${kind.remark?.(request) ?? ''}`
  const line = { taskId: taskId.slice(0, 8) }
  // The count and the event are handed over as a callback, so they are written in the same
  // transaction as the status.
  end(work, { status: 'done', result, artifactPath }, () => {
    incrementAgentTaskCount(agent.id)
    if (kind.name === 'video') return
    const payload = { taskId, agentName: agent.name, provider }
    addEvent({ workspaceId: agent.workspaceId, type: 'TaskCompleted', payload })
  })
  if (kind.name === 'video') {
    log(work, 'COMPLETED', { ...line, duration: request.durationSeconds })
    // The last chunk of a video carries no text; the other kinds send their result line with it.
    broadcastStreamChunk(taskId, '', true)
    return
  }
  log(work, 'COMPLETED', { ...line, provider })
  broadcastStreamChunk(taskId, result, true)
}

export function recordMediaFailure(work: Work, error: string, isCancelled: boolean): void {
  const isVideo = work.kind.name === 'video'
  if (isCancelled) end(work, { status: 'cancelled' })
  else end(work, { status: 'error', ...(isVideo ? { result: error } : { error }) })
  // Cancelling isn't logged as a failure, and neither is a video that fails: its error is found in
  // the task's result.
  if (!isVideo && !isCancelled) log(work, 'FAILED', { error })
  broadcastStreamChunk(work.taskId, '', true)
}

/** What `also` writes is stored with the end. If another program holds the database, all of it waits. */
function end({ kind, taskId }: Work, outcome: Partial<Task>, also = () => {}): void {
  // The time is taken before the write is handed over, so it tells when the work ended even if
  // storing has to wait.
  const patch = kind.name === 'video' ? outcome : { ...outcome, completedAt: now() }
  endTask(taskId, patch, () =>
    db.transaction(() => {
      updateTask(taskId, patch)
      also()
    }),
  )
}

function log({ kind, agent }: Work, event: string, details: Readonly<Record<string, unknown>>): void {
  // The kind and the event make the name: `video` and `STARTED` give `VIDEO_GEN_STARTED`.
  sessionLog(`${kind.name.toUpperCase()}_GEN_${event}`, { agent: agent.name, ...details })
}
