import type { CuAction, ScreenPoint } from '../../../contract/index.ts'
import {
  captureForModel,
  contains,
  getPlatformAdapter,
  globalToModel,
  isSameSpot,
  isSameWindow,
} from '../../frame/desktopAccess/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { questionsInFront } from '../../frame/window/index.ts'
import { unlessAborted } from '../../frame/work/index.ts'
import { awaitUser } from './acting.ts'
import { elapsed, noteInAudit, noteTurn, showOnCard, type Turn } from './audit.ts'
import { dispatchNative, LONGEST_WAIT, waitAsAsked } from './dispatch.ts'
import { countMiss, passGates } from './gates.ts'
import { hasStandingGrant } from './grants.ts'
import { CU_LIMITS } from './limits.ts'
import { firstPointOutside, isUnchanged, pointsOf } from './place.ts'
import { actionClassOf, effectViolation } from './rules.ts'
import { updateCuIteration } from './store.ts'
import { bringTargetToFront, isTargetInFront, refuseBannedSite, windowsOf } from './target.ts'
import { type ActiveCuTask, heedRights, restTask, TaskEnd, withTimeLimit } from './task.ts'
import { forbiddenTyping, isTerminal, lineAfter } from './terminals.ts'
import type { MeasuredState } from './types.ts'

// One turn of the model. Its first action goes through all gates; what follows goes on only while nothing has changed.

/** What the model hears before its next turn. */
export interface Told {
  readonly feedback?: string
  /** How many of the turn's actions the model may consider done. */
  readonly executed: number
}

const AFTER_TURN_MS = 250
const AFTER_ACTION_MS = 120

export async function carryOutTurn(task: ActiveCuTask, turn: Turn): Promise<Told> {
  const told = await carryOutAll(task, turn)
  const isShort = ({ type, durationSec = 1 }: CuAction) => type === 'wait' && durationSec > LONGEST_WAIT
  if (!turn.actions.slice(0, told.executed).some(isShort)) return told
  const feedback = [told.feedback, SHORTER].filter(Boolean).join(' ')
  return { ...told, feedback }
}

const SHORTER = `Each wait ended after ${LONGEST_WAIT} seconds, the longest at a time. What takes longer may still be under way: wait again before you do it anew.`

async function carryOutAll(task: ActiveCuTask, turn: Turn): Promise<Told> {
  const [first] = turn.actions
  if (first?.type === 'screenshot') {
    noteTurn(task, turn, 'observe', first)
    showOnCard(task, turn, 'observe', first)
    return { executed: 1 }
  }
  const waits = await waitFirst(task, turn)
  const [lead, ...others] = turn.actions.slice(waits)
  if (!lead) return { executed: waits }
  // The user sees all that is done if they allow actions of this kind for good.
  const planned = untilExcess(task, others, [actionClassOf(lead)])

  heedRights(task)
  const verdict = await passGates(task, turn, [lead, ...planned])
  const refusal = verdict.passes ? await makeReady(task, turn, lead, verdict.isApproved) : verdict.feedback
  const failure = refusal ?? (await dispatchLead(task, turn, lead))
  if (failure) return { feedback: failure, executed: waits + 1 }

  const tail = untilExcess(task, planned)
  const { feedback, done } = await runTail(task, turn, tail, others[tail.length])
  await restTask(task, AFTER_TURN_MS)
  const notes = [verdict.feedback, feedback].filter(Boolean)
  return { feedback: notes.join(' ') || undefined, executed: waits + 1 + done }
}

/** Carries out the waits with which a turn begins, and answers how many there were. */
async function waitFirst(task: ActiveCuTask, turn: Turn): Promise<number> {
  let waits = 0
  for (const action of turn.actions) {
    if (action.type !== 'wait') break
    await waitAsAsked(task, action)
    noteTurn(task, turn, 'wait', action)
    showOnCard(task, turn, 'wait', action)
    waits += 1
  }
  return waits
}

/**
 * The actions after the first, up to one for which the user would have to be asked. Only a turn's first action can ask.
 */
function untilExcess(
  task: ActiveCuTask,
  others: readonly CuAction[],
  allowed: readonly string[] = [],
): readonly CuAction[] {
  const end = others.findIndex(
    action => excessOf(task, action) !== null && !allowed.includes(actionClassOf(action)),
  )
  return end < 0 ? others : others.slice(0, end)
}

function excessOf(task: ActiveCuTask, action: CuAction): string | null {
  const { effect, effectOverrides, workspaceId, targetApp } = task
  const actionClass = actionClassOf(action)
  if (effectOverrides.has(actionClass) || hasStandingGrant(workspaceId, actionClass, targetApp)) return null
  return effectViolation(effect, action)
}

/**
 * Brings the target to the front, and checks that what the action is meant for is still in its place. The model has
 * thought for a while, and the user may have done something meanwhile.
 */
async function makeReady(
  task: ActiveCuTask,
  turn: Turn,
  action: CuAction,
  wasAsked = false,
): Promise<string | null> {
  if (wasAsked) turn.events.push('harness-refocus')
  const [front, windows] = await Promise.all([bringTargetToFront(task), windowsOf(task.targetApp)])
  if (!isTargetInFront(task, front)) {
    turn.events.push('assertion-failed')
    noteTurn(task, turn, 'halted', action)
    const measured = `measured '${front?.appId ?? null}'`
    const detail = wasAsked
      ? `Approved action #${task.iteration} but the harness could not restore focus to '${task.targetApp}' (${measured}).`
      : `Pre-dispatch assertion failed: expected '${task.targetApp}' frontmost, ${measured}.`
    throw new TaskEnd('HALTED', detail)
  }
  const isMoved = !isUnchanged(task, turn.seen.windows, windows, pointsOf(action, turn.seen))
  const isOther = !isMoved && (await hasChanged(task, turn, action, wasAsked))
  countChanges(task, action, isOther)
  if (!isMoved && !isOther) {
    // It may have hidden that something has changed.
    return (await untilFree(task, turn, action)) ? makeReady(task, turn, action, true) : null
  }
  turn.events.push(isMoved ? 'window-changed' : 'place-changed')
  noteTurn(task, turn, 'refused', action)
  showOnCard(task, turn, 'refused', action)
  const what = isMoved ? 'The window was moved or changed' : 'Something else has come to this place'
  return `${what} after your screenshot, so NOTHING was done. Reassess from the new one.`
}

/** Whoever drags a question aside still holds it for a moment. */
const ASIDE_MS = 1000

/**
 * If an agent's question is in the way, waits until the user has answered it or put it aside. Answers whether one was.
 */
async function untilFree(task: ActiveCuTask, turn: Turn, action: CuAction): Promise<boolean> {
  if (!isBehindQuestion(turn, action)) return false
  const isFree = async () => {
    while (isBehindQuestion(turn, action)) await restTask(task, AFTER_TURN_MS)
    await restTask(task, ASIDE_MS)
  }
  await awaitUser(task, 'Stopped while an agent’s question was in the way.', isFree())
  return true
}

/** Whether an agent's question lies where the action goes, or has the keys. Only the user presses anything in it. */
function isBehindQuestion({ seen }: Turn, action: CuAction): boolean {
  const points = pointsOf(action, seen)
  return questionsInFront().some(
    window =>
      (isTyped(action) && window.isFocused()) || points.some(point => contains(window.getBounds(), point)),
  )
}

/** Whatever is done begins both counts anew; only that of what is typed outlasts clicks into the same field. */
function countChanges(task: ActiveCuTask, action: CuAction, isOther: boolean): void {
  const { changesInARow: changes, lastPress } = task
  if (isOther) {
    changes[isTyped(action) ? 'typed' : 'pressed']++
    return
  }
  changes.pressed = 0
  if (isTyped(action) || !lastPress || !isSamePlace(lastPress, action)) changes.typed = 0
  if (!isTyped(action)) task.lastPress = action
}

/** How far apart two clicks into the same field may be. The lines of a dense list are further apart. */
const SAME_FIELD_PX = 12

const isSamePlace = (one: CuAction, other: CuAction): boolean =>
  one.ref === undefined || other.ref === undefined
    ? Math.hypot((one.x ?? 0) - (other.x ?? 0), (one.y ?? 0) - (other.y ?? 0)) <= SAME_FIELD_PX
    : one.expect === other.expect

const PRESSES = /_click$|_drag$/
const isTyped = ({ type }: CuAction): boolean => type === 'type' || type === 'key'

/** The time in which what changes every second does so. */
const RESTLESS_MS = 1100

/**
 * Whether something else has come to the place of an action since the model has seen it: a list may have moved, or the
 * page was still loading. While a question was open, the user may also have gone to another page, mail or chat, so then
 * the whole window counts for what is typed there.
 */
async function hasChanged(
  task: ActiveCuTask,
  { seen }: Turn,
  action: CuAction,
  wasAsked: boolean,
): Promise<boolean> {
  const { type, ref, x, y, x2, y2 } = action
  const isTyping = isTyped(action)
  const changesInARow = task.changesInARow[isTyping ? 'typed' : 'pressed']
  const [, isElsewhere] = await Promise.all([refuseBannedSite(task), isTyping && hasOtherFocus(seen.ax)])
  if (isElsewhere) return true
  // What counts seconds or shows a price would never be pressed, while the model is paid for each look.
  if (!wasAsked && changesInARow > 1) return false
  const spots = [
    { x, y },
    { x: x2, y: y2 },
  ].filter((spot): spot is ScreenPoint => spot.x !== undefined && spot.y !== undefined)
  // Pages tell themselves whether the user has gone on in them.
  const isInWindow = wasAsked && (isTyping || (ref !== undefined && !seen.page))
  if (!isInWindow && !(PRESSES.test(type) && spots.length > 0)) return false

  // Pictures that change every few seconds must not keep the task from ever going on, so then only the spot counts.
  const isRestless = changesInARow > (wasAsked ? 1 : 0)
  if (isRestless && isInWindow) return false
  const window = globalToModel(task.window, seen.transform)
  const around = isRestless ? { ...window, width: 0 } : window
  const isSame = (now: string, meanwhile?: string) =>
    isInWindow
      ? isSameWindow(seen.screenshotB64, now, window, meanwhile)
      : spots.every(spot => isSameSpot(seen.screenshotB64, now, spot, around, meanwhile))
  const look = () =>
    withTimeLimit(task, 'capture', CU_LIMITS.CAPTURE_TIMEOUT_MS, () => captureForModel(task.window))
  const first = await look()
  if (isSame(first.screenshotB64)) return false
  // The question's own window may still have been closing, or something in that place moves all the time.
  await restTask(task, isInWindow ? RESTLESS_MS : AFTER_TURN_MS)
  const second = await look()
  return !isSame(second.screenshotB64, first.screenshotB64)
}

/**
 * Whether another control has the keys now, if the system tells. Two fields of the same kind are told apart by their
 * content.
 */
async function hasOtherFocus({ focusedRole, focusedValue }: MeasuredState): Promise<boolean> {
  const now = await getPlatformAdapter().getFocusedElement()
  if (!now.supported || focusedRole === null) return false
  return now.role !== focusedRole || (now.role === 'AXTextField' && now.value !== focusedValue)
}

type Outcome =
  | { readonly state: 'dispatched' }
  | { readonly state: 'refused'; readonly reason: string; readonly isCoord?: boolean }
  | { readonly state: 'error'; readonly reason: string }

/** Carries an action out. It is recorded before it begins, so that it can be found after a crash. */
async function dispatch(
  task: ActiveCuTask,
  turn: Turn,
  action: CuAction,
  row: { readonly events: readonly string[]; readonly isFirst: boolean },
): Promise<Outcome> {
  const { events, isFirst } = row
  heedRights(task)
  const points = pointsOf(action, turn.seen)
  const params = { ...action, resolved: points[0] ?? null }
  const id = noteTurn(task, turn, 'dispatching', action, {
    actionParams: params,
    guardrailEvents: [...events, 'dispatching'],
    latencyMs: 0,
    // The model's answer was measured and paid for once, and is recorded with the turn's first action.
    ...(!isFirst && { axContext: null, tokensIn: 0, tokensOut: 0, cacheRead: null, cacheCreation: null }),
  })
  const close = (outcome: string, event: string, detail?: object) => {
    updateCuIteration(id, {
      outcome,
      actionParams: { ...params, dispatch: detail },
      guardrailEvents: [...events, event],
      latencyMs: isFirst ? elapsed(turn) : 0,
    })
    showOnCard(task, turn, outcome, action)
  }
  try {
    const job = dispatchNative({ task, seen: turn.seen, action, points })
    const { refusedReason: reason, isCoord, detail } = await unlessAborted(job, task.signal)
    if (reason) {
      close('refused', `refused:${reason}`, detail)
      return { state: 'refused', reason, isCoord }
    }
    close('dispatched', 'dispatched', detail)
    task.typedLine = lineAfter(task.typedLine, action)
    return { state: 'dispatched' }
  } catch (error) {
    if (task.signal.aborted) {
      close('halted', 'ended-midway')
      throw error
    }
    // A part of the text may have been typed, so nobody knows what stands in a terminal's line.
    task.typedLine = null
    const reason = forUser(error, `computer use: ${action.type}`)
    close('error', `error:${reason}`)
    return { state: 'error', reason }
  }
}

/** Carries out the turn's first action. Answers what the model is told if that has failed; else null. */
async function dispatchLead(task: ActiveCuTask, turn: Turn, action: CuAction): Promise<string | null> {
  const outcome = await dispatch(task, turn, action, { events: turn.events, isFirst: true })
  if (outcome.state === 'dispatched') return null
  const { reason } = outcome
  if (outcome.state === 'refused') {
    if (outcome.isCoord) countMiss(task, misses => `Dispatch refused ${misses} times — ${reason}.`)
    return reason
  }
  const { type } = action
  const { lastError, iteration } = task
  const feedback = `Your last ${type} action failed to dispatch (${reason}). Try a different approach.`
  // It has come up at the last moment, and is awaited in the next turn.
  if (isBehindQuestion(turn, action)) return feedback
  if (lastError && (lastError.iteration === iteration - 1 || lastError.type === type)) {
    throw new TaskEnd('HALTED', `Dispatch error repeated at ${type}: ${reason}`)
  }
  task.lastError = { iteration, type }
  return feedback
}

interface TailEnd {
  readonly done: number
  readonly feedback?: string
}

/**
 * Carries out the actions after the first. `excess` is the one that would have come next, but needs the user's
 * approval.
 */
async function runTail(
  task: ActiveCuTask,
  turn: Turn,
  tail: readonly CuAction[],
  excess: CuAction | undefined,
): Promise<TailEnd> {
  const before = tail.length > 0 ? await measureFocus() : null
  for (const [done, action] of tail.entries()) {
    const refusal = (await whyNotNow(task, turn, action, before)) ?? (await dispatchNext(task, turn, action))
    if (refusal) return { done, feedback: refusal }
    await restTask(task, AFTER_ACTION_MS)
  }
  if (!excess) return { done: tail.length }
  const violation = excessOf(task, excess)
  defer(task, turn, excess, `Batch deferred: ${violation}`, 'effect-violation-batch-deferred')
  const feedback = `Your batched ${excess.type} was NOT executed: ${violation}. Re-propose it alone if it is truly needed — it will require user escalation approval.`
  return { done: tail.length, feedback }
}

async function dispatchNext(task: ActiveCuTask, turn: Turn, action: CuAction): Promise<string | null> {
  // Models often wait after a click. That leads nowhere else.
  if (action.type !== 'wait') countChanges(task, action, false)
  const outcome = await dispatch(task, turn, action, { events: ['batch'], isFirst: false })
  if (outcome.state === 'dispatched') return null
  return outcome.state === 'refused' ? outcome.reason : `A batched ${action.type} failed: ${outcome.reason}`
}

/** Which window has the keys, and which kind of control in it; null where that can't be told. */
async function measureFocus() {
  const adapter = getPlatformAdapter()
  const [window, focused] = await Promise.all([adapter.getKeyWindow(), adapter.getFocusedElement()])
  return window && { ...window, role: focused.supported ? focused.role : '' }
}

type Focus = Awaited<ReturnType<typeof measureFocus>>

/**
 * The model has chosen this action without seeing what the one before it has changed. Answers why it can't be done now,
 * or null.
 */
async function whyNotNow(
  task: ActiveCuTask,
  turn: Turn,
  action: CuAction,
  before: Focus,
): Promise<string | null> {
  const now = await measureFocus()
  const isSame =
    now !== null &&
    !isBehindQuestion(turn, action) &&
    now.appId === task.targetApp &&
    now.appId === before?.appId &&
    now.title === before.title &&
    now.role === before.role
  if (!isSame) {
    const rationale = 'Batch tail deferred: UI state changed after the leading action.'
    defer(task, turn, action, rationale, 'state-changed-tail-deferred')
    return 'The screen changed after your first action, so the rest of your batch was NOT executed. Reassess from the new screenshot.'
  }
  if (firstPointOutside(task, turn.seen, pointsOf(action, turn.seen))) {
    defer(task, turn, action, 'Batch deferred: outside the target window.', 'coord-refused')
    return `Your batched ${action.type} was NOT executed: its coordinate lies outside the target window.`
  }
  const forbidden = isTerminal(task.targetApp) ? forbiddenTyping(task.typedLine, action) : null
  if (forbidden) defer(task, turn, action, 'Batch deferred: forbidden command.', 'forbidden-command')
  return forbidden
}

function defer(
  task: ActiveCuTask,
  { batchId }: Turn,
  action: CuAction,
  rationale: string,
  event: string,
): void {
  console.log(`[CU:batch] ${event}: ${action.type} and what follows it`)
  noteInAudit(task, {
    outcome: 'refused',
    actionType: action.type,
    actionParams: action,
    rationale,
    guardrailEvents: ['batch', event],
    batchId,
  })
}
