import { randomUUID } from 'node:crypto'
import type { CuAction, CuTokens } from '../../../contract/index.ts'
import { findListed, roleOf } from '../../frame/desktopAccess/index.ts'
import { setOverlayCuActive } from '../../frame/orb/index.ts'
import { getComputerUseEnabled, getPauseState, onSwitched } from '../../frame/settings/index.ts'
import { clip, localMinute } from '../../frame/text/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { countUse } from '../../models/asking/index.ts'
import { isBrowser } from '../../services/browser/index.ts'
import { withInputAlone } from '../singleActions/index.ts'
import { awaitCard, showActing } from './acting.ts'
import { noteInAudit, noteTurn, showOnCard, type Turn } from './audit.ts'
import { finish } from './ending.ts'
import { checkExpectation } from './expectation.ts'
import { CU_LIMITS } from './limits.ts'
import { broadcast } from './news.ts'
import { observe, type Seen } from './observe.ts'
import { askBesideTarget, hearAnswer } from './question.ts'
import { insertCuTask } from './store.ts'
import { learnAddress } from './target.ts'
import {
  type ActiveCuTask,
  type CuTaskSpec,
  heedRights,
  STOPPED,
  setUp,
  TaskEnd,
  withTimeLimit,
} from './task.ts'
import { carryOutTurn, type Told } from './turn.ts'
import { ASKS, type CuDecision, type CuModelAdapter } from './types.ts'

// The course of a task: it looks at the screen, asks the model, and does what that says, until something ends it.

/** Settles once the task has ended, and never fails: how it ended is told where its start was asked for. */
export async function runComputerUseTask(spec: CuTaskSpec, model: CuModelAdapter): Promise<void> {
  const task = setUp(spec, model)
  const stopListening = onSwitched(() => endIfSwitchedOff(task))
  try {
    begin(task)
    const name = `“${clip(task.goal, 60)}” in ${task.targetName}`
    await doWork({ name }, () => withInputAlone(() => untilEnd(task)))
  } catch (error) {
    finish(task, error)
  } finally {
    stopListening()
  }
}

function begin(task: ActiveCuTask): void {
  const { tier, modelLabel: model } = task.model.capabilities()
  insertCuTask({ ...task, id: task.taskId, tier, model })
  task.model.setAbort(task.signal)
  setOverlayCuActive(true)
  const { sessionId = null, agentId, taskId, goal, targetApp, mode } = task
  broadcast('cu:taskStarted', { sessionId, agentId, taskId, goal, targetApp, tier, model, mode })
  endIfSwitchedOff(task)
}

/** Ends the task at once if agents are paused or computer use is switched off, whatever it is doing. */
function endIfSwitchedOff(task: ActiveCuTask): void {
  const isPaused = ['chief+hr', 'all'].includes(getPauseState())
  if (isPaused) task.end(new TaskEnd('HALTED', 'Kill switch / system pause engaged.'))
  else if (!getComputerUseEnabled()) {
    task.end(new TaskEnd('HALTED', 'Computer Use master toggle turned off.'))
  }
}

async function untilEnd(task: ActiveCuTask): Promise<never> {
  const { targetApp, window } = task
  showActing(task)
  await askAboutSites(task)
  task.model.startTask(
    task.brief,
    `Target application: ${targetApp}. Operate only within its window. The window is ${window.width}×${window.height} points on its display. It is ${now()}.`,
  )
  for (let told: Told = { executed: 1 }; ; ) told = await iterate(task, told)
}

/** Models take the year of their training for this one, and not every screen shows it. */
function now(): string {
  const time = new Date()
  return `${time.toLocaleDateString('en', { weekday: 'long' })}, ${localMinute(time)}`
}

/**
 * Some browsers don't tell which site they show. Then Kaelo can recognise the sites that are closed to it only by the
 * window's title, and the user should know that before it begins.
 */
async function askAboutSites(task: ActiveCuTask): Promise<void> {
  const { targetApp, targetName } = task
  if (!isBrowser(targetApp) || (await learnAddress(task)) !== null) return
  const rationale = `${targetName} doesn’t tell which site it shows. Kaelo never uses banking, payment or password sites, but can know them only by the window’s title here, which may not say. Close them before you approve.`
  const declined = 'You kept it out of a browser that doesn’t tell which site it shows.'
  const question = { actionType: 'begin', rationale, flags: [], escalation: { header: 'BEFORE IT BEGINS' } }
  const answer = await askBesideTarget(task, [{ type: `work in ${targetName}` }], question, STOPPED)
  if (answer === 'decline') throw new TaskEnd('STOPPED', declined)
}

async function iterate(task: ActiveCuTask, told: Told): Promise<Told> {
  task.signal.throwIfAborted()
  await passCheckpoints(task)
  heedRights(task)
  task.iteration += 1
  const began = performance.now()
  const { topologyChanged: event } = task
  const said = event ? await awaitSettledDisplays(task, event) : ''
  const seen = await observe(task)
  if (event) noteSettledDisplays(task, event)
  const feedback = [told.feedback, said].filter(Boolean).join(' ')
  const decision = await askModel(task, seen, { ...told, feedback })
  const turn = await turnOf(task, seen, decision, began)
  if ('actions' in decision) return carryOutTurn(task, turn)
  if ('done' in decision) {
    const { result, ending = ASKS.test(result) ? 'question' : 'done' } = decision
    // Without a conversation there is nobody to answer.
    const isAnswered = ending === 'question' && task.sessionId
    if (isAnswered) return { feedback: await hearAnswer(task, turn, result), executed: 1 }
    if (ending === 'done' || !decision.ending) return complete(task, turn, result)
    noteTurn(task, turn, 'not-done')
    showOnCard(task, turn, 'not-done')
    throw new TaskEnd('HALTED', result)
  }
  turn.events.push('truncated-turn')
  noteTurn(task, turn, 'truncated')
  showOnCard(task, turn, 'truncated')
  return { feedback: decision.feedback ?? CUT_OFF, executed: 1 }
}

const CUT_OFF =
  'Your previous response was cut off before you finished an action. Take the next single action now.'

const NOT_IN_FRONT =
  "(assistant's approval UI is frontmost, not the target; the harness restores target focus before your action executes — do not attempt to re-focus the target yourself)"

function askModel(task: ActiveCuTask, seen: Seen, { feedback, executed }: Told): Promise<CuDecision> {
  const { elements, screenshotB64, transform, ax, isInFront } = seen
  const notes = [feedback, !isInFront && NOT_IN_FRONT].filter(Boolean)
  return withTimeLimit(task, 'modelCall', CU_LIMITS.MODEL_CALL_TIMEOUT_MS, () =>
    task.model.nextAction(
      {
        elements,
        screenshotB64,
        modelSpaceDims: transform.modelSpaceDims,
        ax,
        feedback: notes.join(' ') || undefined,
        executedCount: executed,
      },
      waitsFor => tellProgress(task, waitsFor),
    ),
  )
}

async function turnOf(task: ActiveCuTask, seen: Seen, decision: CuDecision, began: number): Promise<Turn> {
  const used = usedSince(task)
  tellProgress(task)
  const actions = 'actions' in decision ? decision.actions : []
  return {
    began,
    seen,
    thumbB64: await seen.thumbB64,
    used,
    rationale: ('rationale' in decision && decision.rationale) || null,
    actions: actions.map(action => withName(action, seen)),
    batchId: actions.length > 1 ? randomUUID() : null,
    events: [],
  }
}

function tellProgress(task: ActiveCuTask, waitsFor: string | null = null): void {
  const { taskId, iteration: iterations, startedAt, usedBefore } = task
  broadcast('cu:progress', {
    taskId,
    iterations,
    elapsedMs: Date.now() - startedAt,
    waitsFor,
    ...usedBefore,
  })
}

/** Counts what the model has used since the last turn for the agent, even if the task fails. */
function usedSince(task: ActiveCuTask): CuTokens {
  const { usedBefore: before, agentId } = task
  const now = task.model.usage()
  task.usedBefore = now
  const used = {
    tokensIn: now.tokensIn - before.tokensIn,
    tokensOut: now.tokensOut - before.tokensOut,
    cacheRead: now.cacheRead - before.cacheRead,
    cacheCreation: now.cacheCreation - before.cacheCreation,
  }
  const inputTokens = used.tokensIn + used.cacheRead + used.cacheCreation
  countUse({ id: agentId }, { inputTokens, outputTokens: used.tokensOut })
  return used
}

/**
 * Names a control as it was listed, whatever the model has written. The user reads it in the question, and the control
 * is used only if it is still called so.
 */
function withName(action: CuAction, { elements = [] }: Seen): CuAction {
  const { ref, expect } = action
  if (ref === undefined) return action
  const found =
    expect === undefined ? elements.find(each => each.ref === ref) : findListed(elements, ref, expect).found
  return found ? { ...action, ref: found.ref, expect: found.name, role: roleOf(found) } : action
}

/**
 * Asks the user whether the task may go on once its steps or its time are used up. Their answer can take hours, so the
 * new time begins with it.
 */
async function passCheckpoints(task: ActiveCuTask): Promise<void> {
  const { CONTINUE_GRANT, WALLCLOCK_CONTINUE_MS } = CU_LIMITS
  if (task.iteration >= task.mayIterate) {
    await checkpoint(task, 'iteration', `Iteration cap (${task.mayIterate}) reached.`, CONTINUE_GRANT)
    task.mayIterate += CONTINUE_GRANT
  }
  if (Date.now() >= task.mayRunUntil) {
    await checkpoint(task, 'wallclock', 'Wall-clock cap reached.', WALLCLOCK_CONTINUE_MS / 60_000)
    task.mayRunUntil = Date.now() + WALLCLOCK_CONTINUE_MS
  }
}

async function checkpoint(
  task: ActiveCuTask,
  kind: 'iteration' | 'wallclock',
  detail: string,
  grant: number,
): Promise<void> {
  const { taskId, iteration: iterations } = task
  const isTime = kind === 'wallclock'
  broadcast('cu:capReached', { taskId, kind, detail, iterations, grant })
  task.isAtCheckpoint = true
  await awaitCard(task, `Stopped at ${isTime ? 'wall-clock' : 'iteration'} checkpoint.`)
  task.isAtCheckpoint = false
  const granted = `+${grant}${isTime ? ' minutes' : ''}`
  noteInAudit(task, {
    outcome: 'continue',
    actionType: 'continue',
    actionParams: { kind, grant },
    rationale: `CONTINUE from ${kind} checkpoint (${granted})`,
    guardrailEvents: ['cap-continue'],
  })
  broadcast('cu:taskResumed', { taskId, note: `Continued (${granted})` })
}

/** Answers what the model has to know of the user's answer. */
async function awaitSettledDisplays(task: ActiveCuTask, event: string): Promise<string> {
  const { taskId, iteration: iterationN } = task
  noteInAudit(task, {
    outcome: 'paused',
    actionType: 'topology-pause',
    actionParams: { event },
    rationale: `Display configuration changed (${event}) — geometry is stale; paused for re-resolution.`,
    guardrailEvents: ['topology-change'],
  })
  const actionType = 'display configuration changed — resume when settled'
  const question = 'The displays have changed. Has all settled, so that I can go on?'
  broadcast('cu:taskPaused', { taskId, iterationN, actionType, question })
  const answer = await awaitCard(task, task.whenStopped)
  task.topologyChanged = null
  broadcast('cu:taskResumed', { taskId, note: 'Display settled — geometry re-resolved.' })
  const words = answer.type === 'steer' ? answer.instruction.trim() : ''
  return words && `You asked the user: “${question}” They answer: ${words}`
}

function noteSettledDisplays(task: ActiveCuTask, event: string): void {
  noteInAudit(task, {
    outcome: 'resumed',
    actionType: 'topology-resolved',
    actionParams: { event, windowBounds: task.window },
    rationale: 'Re-resolved target bounds, display, transform and orb park after topology change.',
    guardrailEvents: ['topology-reresolve'],
  })
}

/** The model says that it is done. If a file has to prove that and isn't there, the model is reminded once. */
function complete(task: ActiveCuTask, turn: Turn, result: string): Told {
  const { filesystemExpectation: path, expectationType: type, startedAt } = task
  const check = path ? checkExpectation(path, type, startedAt) : null
  if (check) console.log(`[CU:expect] type=${type} path='${path}' pass=${check.pass} detail=${check.detail}`)
  if (check && !check.pass && !task.nudgeUsed) {
    task.nudgeUsed = true
    turn.events.push('nudge')
    noteTurn(task, turn, 'nudge')
    showOnCard(task, turn, 'nudge')
    const missing =
      type === 'modified-after-start'
        ? `Expected file '${path}' has not been modified since this task started — the save has not landed. Continue the task`
        : `Expected path '${path}' does not exist yet — the task is not finished. Continue the task`
    const feedback = `${missing}, or if you cannot complete it, take no action and state exactly why.`
    return { feedback, executed: 1 }
  }
  noteTurn(task, turn, 'done')
  showOnCard(task, turn, 'done')
  if (check && !check.pass) {
    const detail = `Model reported done ("${result.slice(0, 120)}") but the filesystem check failed: ${check.detail}`
    throw new TaskEnd('FAILED-EXPECTATION', detail, check.resultCode)
  }
  throw new TaskEnd('DONE', result || 'Task complete.', check?.resultCode)
}
