/*
 * Takes a request for a computer-use task through its checks, brings the target application to the
 * front and hands a full specification to the loop, without waiting for the task to end. Whatever
 * refuses the start is thrown, and caught in one place that turns it into a reason for the caller
 * and, if there is one, for the conversation. While the target is being prepared, a shared
 * variable holds the request: it blocks a second start and lets a stop reach a task that the loop
 * doesn't have yet.
 */
import { randomUUID } from 'node:crypto'
import type { ControlTarget, CuStartRequest, CuStartResult } from '../../../contract/index.ts'
import { getPlatformAdapter, resolveAppTarget } from '../../frame/desktopAccess/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { getCuIterationCap, getCuModelId } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { unlessAborted } from '../../frame/work/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { noteTaskStart, wasDeleted, workOfGoal } from '../../records/conversations/index.ts'
import { checkComputerUseDispatch, isConstitutionallyBannedTarget } from '../../records/governance/index.ts'
import { runComputerUseTask } from './loop.ts'
import { AnthropicCUAdapter } from './model/adapter.ts'
import { cuModelSpec, DEFAULT_CU_MODEL_ID } from './models.ts'
import { tellConversation } from './report.ts'
import { computeGateDecision, isConsentClass, isEffectClass } from './rules.ts'
import { cuUnavailableReason } from './store.ts'
import { windowsOf } from './target.ts'
import { type CuTaskSpec, isTaskActive, stopActiveTask } from './task.ts'
import { isTerminal } from './terminals.ts'

/**
 * Added to the brief that goes with a task without an expected path. The goal itself stays as it
 * was asked for.
 */
const UNPROVEN =
  "(Completion of this task cannot be verified on disk — no file path was established — so success rests on the model's own report.)"

/**
 * The task that is being prepared. Until it runs, no other one may begin: it would bring its own application to the
 * front.
 */
let starting: { readonly request: CuStartRequest; readonly stop: AbortController } | null = null

/** Stops the task, or only one of this conversation. Answers what was stopped. */
export function stopAnyTask(
  sessionId?: string,
): Pick<CuTaskSpec, 'goal' | 'workOf' | 'targetApp' | 'sessionId'> | null {
  // With nothing in preparation, a stop concerns the task that is already running, if there is
  // one.
  if (!starting) return stopActiveTask(sessionId)
  const { request, stop } = starting
  // A stop from one conversation leaves another's preparation alone, and also one that belongs to
  // no conversation. Without a session id, whatever is being prepared is stopped.
  if (sessionId && request.sessionId !== sessionId) return null
  // This is the signal that startAlone waits on beside the preparation of the target.
  stop.abort(new ExplainedError('You have stopped it before it began.'))
  // No specification exists yet at this point, so the answer is put together from the request.
  return { ...request, workOf: quotedIn(request) }
}

/** The agents whose work a goal may quote. One that comes from no conversation is an agent's own practice. */
const quotedIn = ({ sessionId, agentId, goal }: CuStartRequest) =>
  sessionId ? workOfGoal(sessionId, goal) : agentId

/** Answers as soon as the task is on its way, or says why it can't begin. */
export async function startComputerUseTask(request: CuStartRequest): Promise<CuStartResult> {
  const { sessionId, proposalId, goal, targetApp } = request
  // Made before the checks, so that a start that is refused can also be reported under an id.
  const taskId = randomUUID()
  try {
    const model = await startAlone(taskId, request)
    // Noted only after the start has worked. A proposal whose start was refused thus stays open,
    // apart from the case below.
    if (sessionId && proposalId) noteTaskStart(sessionId, proposalId, taskId)
    return { ok: true, taskId, model }
  } catch (error) {
    const reason = forUser(error, 'start of a computer-use task')
    const end = { taskId, state: 'HALTED', detail: reason, expectationResult: null, cost: null } as const
    // A proposal that the user starts can be started again with its button. One that starts by itself has no button, so
    // it is noted as started and doesn't stay open.
    if (sessionId && proposalId && startsByItself(request)) noteTaskStart(sessionId, proposalId, taskId)
    // A request without a conversation learns of the failure only from the returned reason.
    if (sessionId) tellConversation(sessionId, { goal, targetApp, end })
    return { ok: false, reason }
  }
}

/**
 * Up to the line that sets the shared variable, nothing here awaits. Two requests at nearly the
 * same time therefore can't both find it empty: the second sees the first and is refused.
 */
async function startAlone(taskId: string, request: CuStartRequest): Promise<string> {
  const unavailable = cuUnavailableReason()
  if (unavailable) throw new ExplainedError(unavailable)
  if (wasDeleted(request.sessionId ?? '')) throw new ExplainedError('Its conversation was deleted.')
  if (starting || isTaskActive()) throw new ExplainedError('A computer-use task is already running.')
  const stop = new AbortController()
  starting = { request, stop }
  try {
    // Rights and model are settled before the target is touched, so a refused agent or an
    // unsuitable model doesn't bring an application to the front.
    const access = permission(request)
    const model = modelFor(request.agentId)
    const target = await unlessAborted(prepareTarget(request.targetApp), stop.signal)
    // Not awaited, since the caller only wants to know that the task is on its way. The loop is
    // called and the variable below is cleared without a pause between, so no other request can
    // slip in there.
    void runComputerUseTask(specOf(taskId, request, target, access), model)
    return model.capabilities().modelLabel
  } finally {
    // Also runs after a failure or a stop. Otherwise one failed preparation would block all later
    // starts.
    starting = null
  }
}

const rightsOf = ({ workspaceId = DEFAULT_WS_ID, agentId, targetApp }: CuStartRequest) =>
  checkComputerUseDispatch(workspaceId, agentId, targetApp)

function permission(request: CuStartRequest) {
  const { decision, reason, accessLevel } = rightsOf(request)
  if (decision === 'block') throw new ExplainedError(reason)
  return accessLevel
}

function modelFor(agentId: string): AnthropicCUAdapter {
  const modelId = getCuModelId() ?? DEFAULT_CU_MODEL_ID
  // The default goes through the same check. A selected model that isn't listed is refused, not
  // silently replaced by the default.
  if (!cuModelSpec(modelId)) {
    throw new ExplainedError(`Selected computer-use model '${modelId}' is not CU-capable.`)
  }
  return new AnthropicCUAdapter(modelId, getAgent(agentId))
}

interface Target
  extends Pick<CuTaskSpec, 'targetApp' | 'targetName' | 'window' | 'windowTitle' | 'otherWindows'> {}

/** Finds the application that a name leads to, and brings it to the front. */
async function prepareTarget(named: string): Promise<Target> {
  const found = await resolveAppTarget(named)
  if (!found.ok) {
    console.warn(`[CU:resolve] '${named}' UNRESOLVED — tried: ${found.tried.join(' | ')}`)
    throw new ExplainedError(found.reason)
  }
  // From here on the id counts, not the name that was asked for: two names for one application
  // lead to the same checks.
  const targetApp = found.bundleId
  console.log(`[CU:resolve] '${named}' → '${targetApp}' (via ${found.method})`)
  const adapter = getPlatformAdapter()
  // Undefined if the application isn't among the listed targets. The refusal can then go only by
  // its id.
  const running = (await adapter.listTargets()).find(({ appId }) => appId === targetApp)
  // Has to come before the activation, so that a forbidden application isn't even brought to the
  // front.
  refuseTarget(named, targetApp, running)

  const { ok, reason = 'unknown' } = await adapter.activateTarget(targetApp)
  if (!ok) throw new ExplainedError(`Could not activate '${named}' (${targetApp}): ${reason}`)
  // Read after the activation, so that the bounds are those of the window once the application is
  // in front. The first window becomes the task's own, and of the others only the titles go along.
  const [front, ...others] = await windowsOf(targetApp)
  if (!front) throw new ExplainedError(`No window found for '${named}' (${targetApp}).`)
  // If the request gave the id itself, the running application's name is used where there is one.
  // A name that differs from the id is kept as given.
  return {
    targetApp,
    targetName: named === targetApp ? (running?.name ?? named) : named,
    window: front.bounds,
    windowTitle: front.title,
    otherWindows: others.map(({ title }) => title),
  }
}

function refuseTarget(named: string, targetApp: string, running: ControlTarget | undefined): void {
  // The process id recognises this application under whatever name it was asked for.
  if (running?.pid === process.pid) {
    throw new ExplainedError('That is DuvevOV itself, and only the user presses anything there.')
  }
  if (!isConstitutionallyBannedTarget(targetApp)) return
  throw new ExplainedError(
    `'${named}' deals with money or passwords, and agents may never look into it or use it. Nothing was done.`,
  )
}

/**
 * Takes the declarations unchecked, unlike specOf. The decision comes out the same, since any
 * value other than the expected words leads to 'would-gate'.
 */
const startsByItself = ({ consent, effect }: CuStartRequest) =>
  computeGateDecision(consent ?? null, effect ?? null) === 'would-start-ungated'

function specOf(
  taskId: string,
  request: CuStartRequest,
  target: Target,
  access: ReturnType<typeof permission>,
): CuTaskSpec {
  const { workspaceId = DEFAULT_WS_ID, agentId, sessionId, goal, mode } = request
  // An expected path without a type is checked for 'exists'. Without a path, the type becomes
  // 'none' below, whatever was asked for.
  const { filesystemExpectation = null, expectationType = 'exists' } = request
  // An unknown word counts as undeclared, and undeclared consent or effect means that the user is
  // asked.
  const consent = isConsentClass(request.consent) ? request.consent : null
  const declared = isEffectClass(request.effect) ? request.effect : null
  // Goes by what was declared, not by the narrower effect below. Explicit consent to a reversible
  // task in a terminal gives 'would-start-ungated', though the task then runs as 'read-only'.
  const computedGateDecision = computeGateDecision(consent, declared)
  const actualGateApplied =
    computedGateDecision === 'would-start-ungated' ? 'started-ungated' : 'approve-and-start'
  console.log(
    `[CU:gate] task ${taskId} consent=${consent ?? 'undeclared'} effect=${declared ?? 'undeclared'} → ${computedGateDecision} — LIVE, applied=${actualGateApplied}`,
  )
  return {
    ...{ taskId, workspaceId, agentId, sessionId, goal, mode, consent, ...target },
    // A function, not a value: each call checks the rights anew, so a change during the task can
    // be noticed.
    rights: () => rightsOf(request),
    workOf: quotedIn(request),
    brief: filesystemExpectation ? goal : `${goal}\n\n${UNPROVEN}`,
    // Text that is typed into a terminal is run, and some agents may only look. Both then need the user's approval for
    // everything that changes something.
    effect: access === 'read' || isTerminal(target.targetApp) ? 'read-only' : declared,
    computedGateDecision,
    actualGateApplied,
    filesystemExpectation,
    expectationType: filesystemExpectation ? expectationType : 'none',
    iterationCap: getCuIterationCap(),
  }
}
