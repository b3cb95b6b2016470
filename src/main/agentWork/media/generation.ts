/*
 * Turns a request for a picture, speech or a video into a file among the artifacts. For a request
 * from a page, the agent and the provider are settled before a task is started; the making then
 * runs inside that task, and its result or failure is recorded there. The entry for existing tasks
 * records nothing, so its errors go to the caller. Both share one making step, which calls itself
 * with another provider when the first is gone or has no model left, and one storing step.
 */
import type { Agent, MediaTaskResult, Task, VideoRequest } from '../../../contract/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { CANCELLED } from '../../frame/work/index.ts'
import {
  chooseProvider,
  countUse,
  GoneMeanwhile,
  noteOutcome,
  onBehalfOf,
  type ProviderResolution,
  resolveProvider,
  type Usage,
} from '../../models/asking/index.ts'
import { getApiKey } from '../../models/keys/index.ts'
import { getAgent, getAuthor } from '../../records/agents/index.ts'
import { authorOfPicture, writeBinaryArtifact } from '../../records/artifacts/index.ts'
import { broadcastStreamChunk, runTaskWork } from '../dispatch/index.ts'
import { isModelGone, makeWithCurrentModel } from './currentModel.ts'
import { IMAGE, type MediaKind } from './kinds.ts'
import { type Media, recordMedia, recordMediaFailure, startWork, type Work } from './records.ts'
import type { MediaVendor } from './vendors.ts'
import { withDetails } from './video/details.ts'

/** Makes a picture, speech or a video as a task of one agent, and keeps it as the task's artifact. */
export async function runMediaRequest(kind: MediaKind, wanted: VideoRequest): Promise<MediaTaskResult> {
  const agent = getAgent(wanted.agentId)
  if (!agent) return { ok: false, error: 'Agent not found' }
  const request = kind.name === 'video' ? withDetails(wanted) : wanted
  const asked = workOf(kind, agent, request)
  let provider: ProviderResolution
  try {
    // Runs before startWork, so a refusal comes back as a friendlyMessage without a task id and
    // leaves no task behind.
    provider = chooseProvider(kind.making, asked)
  } catch (error) {
    // shows is empty unless the source picture has a known author. The extra sentence therefore
    // appears only where that author is another agent, whose limits may be the cause of the
    // refusal.
    const [painter = agent] = asked.shows
    const why = painter.id === agent.id ? '' : `The picture for this is ${painter.name}’s. `
    return { ok: false, friendlyMessage: why + forUser(error, `${kind.name} generation`) }
  }
  const work = startWork(kind, agent, request)
  const task = { id: work.taskId, text: request.instruction }
  return runTaskWork(agent, task, signal => run(work, provider, signal))
}

/** Makes a picture for a task whose record is kept elsewhere. Answers the path of its file. */
export async function drawPicture(agent: Agent, task: Task, signal: AbortSignal): Promise<string> {
  const provider = chooseProvider(IMAGE.making, { caller: 'workflowEngine', agent })
  const request = { agentId: agent.id, instruction: task.text }
  // Put together without startWork: taskId is the caller's, and no second task is started.
  const work = { kind: IMAGE, agent, taskId: task.id, request }
  return store(work, await make(work, provider, signal))
}

async function run(work: Work, provider: ProviderResolution, signal: AbortSignal): Promise<MediaTaskResult> {
  const { kind, taskId } = work
  try {
    const media = await make(work, provider, signal)
    // The file is written before the task is recorded as finished. If writing throws, the catch
    // below records a failure instead.
    const artifactPath = store(work, media)
    recordMedia(work, media, artifactPath)
    return { ok: true, taskId, artifactPath }
  } catch (failure) {
    // A cancelled signal decides the message, whatever error the broken-off request ended in.
    const error = signal.aborted ? CANCELLED : forUser(failure, `${kind.name} generation`)
    recordMediaFailure(work, error, signal.aborted)
    return { ok: false, taskId, error }
  }
}

/**
 * Naming the author of the source picture under shows lets the choice of a provider respect that
 * agent's permissions as well as those of the one who asks.
 */
function workOf({ name }: MediaKind, agent: Agent, { providerId, sourceImagePath = '' }: VideoRequest) {
  const painter = getAuthor(authorOfPicture(sourceImagePath) ?? '')
  return { caller: `agent:${name}`, agent, providerId, shows: painter ? [painter] : [] }
}

/** Has a provider make it. Another one takes over only if the first has no model for it any more. */
async function make(
  work: Work,
  { config }: ProviderResolution,
  signal: AbortSignal,
  passed: readonly string[] = [],
): Promise<Media> {
  const { kind, agent, taskId, request } = work
  const vendor = config.vendor as MediaVendor
  // Stays null when the vendor reports no usage.
  let used: Usage | null = null
  const order = {
    vendor,
    apiKey: getApiKey(config.id) ?? '',
    signal,
    onUsage(usage: Usage) {
      used = usage
    },
  }
  const onProgress = (message: string) => broadcastStreamChunk(taskId, `${message}\n`, false)
  try {
    const made = await onBehalfOf(config.id, workOf(kind, agent, request), () =>
      makeWithCurrentModel(kind.making, order, one => kind.make(one, request, onProgress)),
    )
    // Use and outcome are noted before the check for cancellation: a result that arrives just as
    // the user cancels is counted, but not stored.
    countUse(agent, used)
    noteOutcome(config.id)
    signal.throwIfAborted()
    return { ...made, provider: vendor }
  } catch (error) {
    if (error instanceof GoneMeanwhile) {
      // The provider was removed while this waited for it. The choice starts afresh, without the
      // list of those already passed.
      return make(work, chooseProvider(kind.making, workOf(kind, agent, request)), signal)
    }
    noteOutcome(config.id, error)
    // Grows with each takeover: after A and B have both lost their models it is [A, B], so neither
    // is picked again. Any other kind of failure, or no provider left, rethrows the latest error.
    const excludeIds = [...passed, config.id]
    const next =
      isModelGone(error) && resolveProvider(kind.making, { ...workOf(kind, agent, request), excludeIds })
    if (!next) throw error
    return make(work, next, signal, excludeIds)
  }
}

function store({ kind, agent, taskId, request }: Work, { bytes, provider, model }: Media): string {
  const { extension } = kind
  const { instruction, projectId } = request
  const createdAt = new Date().toISOString()
  // The file is described by the instruction, even where a separate prompt was sent to the vendor.
  const origin = { taskId, agentName: agent.name, agentId: agent.id, taskText: instruction }
  return writeBinaryArtifact({ ...origin, provider, model, createdAt, extension }, bytes, projectId)
}
