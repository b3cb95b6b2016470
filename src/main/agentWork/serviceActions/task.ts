/*
 * Carries one instruction through a connected service and writes down how it ended. Checks of the
 * agent, the credential and the access come first and throw, so a request that fails them leaves
 * no task behind. After that a task is created, the job runs under an abort signal, and its
 * outcome becomes a patch with a status of done, error or cancelled. That patch drives all that
 * follows: the artifact, the task's end, the event, the stream, the session log and the agent's
 * memory.
 */
import type {
  Agent,
  PlatformTaskRequest,
  PlatformTaskResult,
  Task,
  TaskPatch,
} from '../../../contract/index.ts'
import { markOfWork } from '../../../contract/naming.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { addEvent } from '../../frame/events/index.ts'
import { sessionLog } from '../../frame/storage/index.ts'
import { CANCELLED } from '../../frame/work/index.ts'
import { isNamedCloud, resolveProvider } from '../../models/asking/index.ts'
import { getAgent, incrementAgentTaskCount } from '../../records/agents/index.ts'
import { createTask, endTask, getTask, updateTask } from '../../records/tasks/index.ts'
import { getPlatformCredential, hasPlatformCredentialData } from '../../services/connections/index.ts'
import { broadcastStreamChunk, runTaskWork, storeArtifact, withCutOff } from '../dispatch/index.ts'
import { rememberTask } from '../memory/index.ts'
import { carryOutJob } from './account.ts'
import type { Job } from './job.ts'
import { whyNoAccess } from './permission.ts'

/** Has an agent do something in a connected service, as a task of its own. Its record tells how it went. */
export async function executePlatformTask(request: PlatformTaskRequest): Promise<PlatformTaskResult> {
  const { agentId, platformId, platformCredentialId, instruction, projectId = null } = request
  const { capabilityId, providerId, model } = request
  const agent = getAgent(agentId)
  if (!agent) throw new ExplainedError('Agent not found')
  // The credential's entry and its stored data are looked up separately, and the task needs both.
  if (!getPlatformCredential(platformCredentialId) || !hasPlatformCredentialData(platformCredentialId)) {
    throw new ExplainedError(`No credential found for platform: ${platformId}`)
  }
  const refusal = whyNoAccess(agent, platformCredentialId)
  if (refusal) throw new ExplainedError(refusal)

  sessionLog('PLATFORM_TASK_STARTED', { agent: agent.name, platform: platformId })
  const task = createTask({
    workspaceId: agent.workspaceId,
    text: instruction,
    agentId,
    agentName: agent.name,
    agentColor: agent.color,
    projectId,
    meta: { platformId, platformCredentialId, capabilityId, providerId, model },
  })
  return runTaskWork(agent, task, signal => run(agent, task, request, signal))
}

/**
 * A failure of the job itself isn't thrown on: it becomes the task's end, so `record` still runs
 * and the caller gets a result with `success` false.
 */
async function run(
  agent: Agent,
  task: Task,
  { platformId, platformCredentialId, capabilityId, providerId, model }: PlatformTaskRequest,
  signal: AbortSignal,
): Promise<PlatformTaskResult> {
  const { id: taskId, text } = task
  updateTask(taskId, { status: 'running', startedAt: now() })
  const job = {
    agent,
    taskId,
    platformId,
    credentialId: platformCredentialId,
    request: text,
    input: '',
    isStep: false,
    capabilityId,
    providerId,
    model,
  }
  let end: TaskPatch
  try {
    const { result, refusal } = await carryOutJob(job, signal)
    // A refusal comes back as a value, not as an exception. Its text is kept both as result and as
    // error.
    end = refusal ? { status: 'error', result, error: result } : { status: 'done', result, error: null }
  } catch (failure) {
    // The signal decides, not the kind of error: whatever is thrown once it has aborted counts as
    // cancelled, without an error text. A job that returns normally despite an abort still counts
    // as done.
    const error = signal.aborted ? null : forUser(failure, `task in ${platformId}`)
    end = error === null ? { status: 'cancelled', error } : { status: 'error', result: error, error }
  }
  return record(job, task, { ...end, completedAt: now() })
}

function record(job: Job, task: Task, end: TaskPatch): PlatformTaskResult {
  const { agent, platformId, providerId, model } = job
  const { id: taskId, text, workspaceId, projectId } = task
  const { status, result = '', completedAt } = end
  const success = status === 'done'
  const provider = `platform:${platformId}`
  const work = { taskId, agent, text, adapter: { name: provider }, model: 'live-api' }
  // Only the artifact and the memory get this text; the stream and the event use the plain result.
  const told = withCutOff(result, getTask(taskId)?.meta.cutOff)
  const artifactPath = status === 'cancelled' ? null : storeArtifact(work, told, completedAt ?? now())
  const patch = { ...end, artifactPath }
  endTask(taskId, patch, () => {
    const ended = updateTask(taskId, patch)
    if (success) incrementAgentTaskCount(agent.id)
    const type = success ? 'TaskCompleted' : status === 'cancelled' ? 'TaskCancelled' : 'TaskFailed'
    // A cancelled task has an empty result, so its event says `CANCELLED`. A failed one has its
    // error text there, followed by what was left unanswered, if anything.
    const error = success
      ? undefined
      : [result || CANCELLED, ended?.meta.unanswered].filter(Boolean).join(' ')
    const payload = { taskId, agentName: agent.name, platform: platformId, mark: markOfWork(ended), error }
    addEvent({ workspaceId, type, payload })
  })
  if (result) broadcastStreamChunk(taskId, result, false)
  // Sent even without a result, so that the stream is closed in every case.
  broadcastStreamChunk(taskId, '', true)
  const line = { agent: agent.name, platform: platformId }
  if (success) sessionLog('PLATFORM_TASK_COMPLETED', { ...line, taskId: taskId.slice(0, 8) })
  else sessionLog('PLATFORM_TASK_ERROR', { ...line, error: result || CANCELLED })
  if (status !== 'cancelled') {
    const writer = resolveProvider('text', { caller: 'acting', agent, providerId, model })
    // False if no provider is found, and also for a local provider whose model is a named cloud
    // one.
    const isLocal = writer?.config.type === 'local' && !isNamedCloud(writer.model)
    const by = { agentId: agent.id, agentName: agent.name, provider, providerId, isLocal }
    rememberTask({ taskId, taskText: text, result: told, ...by }, projectId)
  }
  // Read again, since the stored result may differ from the one passed in.
  return { taskId, success, result: getTask(taskId)?.result ?? result, artifactPath }
}

const now = () => new Date().toISOString()
