/*
 * Runs one media request from the check of its agent to the stored file. The kind supplies the
 * providers and the generating, while this code adds the task, the progress messages, the artifact
 * and the records. Once work has started, a failure in making or storing is recorded and returned
 * as an answer with the task's id.
 */
import type { MediaTaskResult, VideoRequest } from '../../contract/index.ts'
import { getAgent } from '../agents/index.ts'
import { writeBinaryArtifact } from '../artifacts/index.ts'
import { atWork, broadcastStreamChunk } from '../dispatch/index.ts'
import { forUser } from '../errors/index.ts'
import type { KeyedProvider } from './keys.ts'
import type { Media, MediaKind } from './kinds.ts'
import { recordFailure, recordMedia, startWork, type Work } from './records.ts'

/** Makes a picture, speech or a video as a task of one agent, and keeps it as the task's artifact. */
export async function runMediaRequest(kind: MediaKind, request: VideoRequest): Promise<MediaTaskResult> {
  const agent = getAgent(request.agentId)
  if (!agent) return { ok: false, error: 'Agent not found' }
  const providers = kind.findProviders()
  // Both early answers come before startWork, so they leave no task behind and carry no taskId.
  if (providers.length === 0) return { ok: false, friendlyMessage: kind.noProvider }

  const work = startWork(kind, agent, request)
  const task = { id: work.taskId, text: request.instruction }
  return atWork(agent, task, signal => make(work, request, providers, signal))
}

async function make(
  work: Work,
  request: VideoRequest,
  providers: readonly KeyedProvider[],
  signal: AbortSignal,
): Promise<MediaTaskResult> {
  const { kind, taskId } = work
  const onProgress = (message: string) => broadcastStreamChunk(taskId, `${message}\n`, false)
  try {
    const media = await kind.generate(request, providers, onProgress)
    // The signal isn't handed to generate, so a cancelled task is noticed here, after generate has
    // returned. The throw lands in the catch below, and nothing is stored.
    signal.throwIfAborted()
    if (!media.success) return failed(work, media.error)
    // The file is written first because the record needs its path; if writing throws, the task is
    // recorded as failed.
    const artifactPath = store(work, request, media)
    recordMedia(work, media, artifactPath)
    return { ok: true, taskId, artifactPath }
  } catch (error) {
    return failed(work, forUser(error, `${kind.name} generation`))
  }
}

function failed(work: Work, reason: string): MediaTaskResult {
  const { name } = work.kind
  // An empty reason becomes, for the kind "image", "Image generation failed".
  const error = reason || `${name[0]?.toUpperCase()}${name.slice(1)} generation failed`
  recordFailure(work, error)
  return { ok: false, taskId: work.taskId, error }
}

function store(
  { kind, agent, taskId }: Work,
  { instruction, projectId }: VideoRequest,
  { bytes, provider, model }: Media,
): string {
  const { extension } = kind
  const createdAt = new Date().toISOString()
  const origin = { taskId, agentName: agent.name, agentId: agent.id, taskText: instruction }
  return writeBinaryArtifact({ ...origin, provider, model, createdAt, extension }, bytes, projectId)
}
