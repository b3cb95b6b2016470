/*
 * Decides whether the first action of a plan may be carried out, and gives back a pass or words
 * for the model. The gates come in a fixed order: place, kind, declared scope, then the question
 * that the mode wants; the first refusal ends the chain. They share the task, whose coordRefusals,
 * approveAll and effectOverrides outlast the turn, and the turn, whose events record what was
 * decided. A task that has missed too often is ended by a thrown TaskEnd and not by a verdict.
 */
import type { CuAction } from '../../../contract/index.ts'
import { insertTrustEvidence } from '../../records/trust/index.ts'
import { noteTurn, showOnCard, type Turn } from './audit.ts'
import { grantClass, hasStandingGrant } from './grants.ts'
import { CU_LIMITS } from './limits.ts'
import { firstPointOutside, pointsOf } from './place.ts'
import { type Answer, askAbout, hearWhy, type Planned } from './question.ts'
import { actionClassOf, effectViolation, flaggedClassesFor, isClassifiedAction } from './rules.ts'
import { type ActiveCuTask, TaskEnd } from './task.ts'
import { forbiddenTyping, isTerminal } from './terminals.ts'

// Whether an action may be done: where it goes, whether the task was declared for it, and whether the user agrees.

/** Feedback is for the model: a note on an action that passes, or the reason why one doesn't. */
export type Verdict =
  | { readonly passes: true; readonly feedback?: string; readonly isApproved?: boolean }
  | { readonly passes: false; readonly feedback: string }

/**
 * Lacks isApproved, so that an action within its scope still comes to the question of the mode.
 */
const PASSES: Verdict = { passes: true }

/** Takes the first of the planned actions through all gates, one after the other. */
export async function passGates(task: ActiveCuTask, turn: Turn, planned: Planned): Promise<Verdict> {
  const [action] = planned
  // Both checks record their refusal themselves. The second runs only if the first has found
  // nothing, so one action is never noted as refused twice.
  const refusal = checkPlace(task, turn, action) ?? checkKind(task, turn, action)
  if (refusal) return { passes: false, feedback: refusal }
  const scope = await checkScope(task, turn, planned)
  // Whoever has just approved an excess isn't asked again by the mode. A class that was allowed
  // earlier gives only a plain pass, and supervised mode still asks about it.
  if (!scope.passes || scope.isApproved || !asksInMode(task, turn, planned)) return scope
  return askForApproval(task, turn, planned)
}

function checkPlace(task: ActiveCuTask, turn: Turn, action: CuAction): string | null {
  const points = pointsOf(action, turn.seen)
  const point = firstPointOutside(task, turn.seen, points)
  if (!point) return null
  const { x, y } = point
  turn.events.push(`coord-refused(${x},${y})`)
  noteTurn(task, turn, 'refused', action, { actionParams: { ...action, resolved: point } })
  showOnCard(task, turn, 'refused', action)
  // Has to come after the notes: at the limit it throws, and the last refusal would then be
  // missing from the record and the card.
  countMiss(
    task,
    misses => `Coordinate gate refused ${misses} actions — target (${x},${y}) outside window/display.`,
  )
  const { width, height } = task.window
  // The model gets back the numbers it gave, not those of the desktop. For a drag from (200,200)
  // to (50,50) that is (50,50), the end. The comparison is by identity, so firstPointOutside must
  // hand back an element of points and not a copy.
  const [ownX, ownY] = point === points[0] ? [action.x, action.y] : [action.x2, action.y2]
  return `REFUSED: your last coordinate (${ownX},${ownY}) translated outside the target window. Aim within the ${width}×${height} window shown.`
}

/** Counts an action that has gone beside its aim, and ends the task after a few of them. */
export function countMiss(task: ActiveCuTask, say: (misses: number) => string): void {
  // With MAX_COORD_REFUSALS at 3, the first two misses are only counted and the third throws.
  task.coordRefusals += 1
  if (task.coordRefusals >= CU_LIMITS.MAX_COORD_REFUSALS) throw new TaskEnd('HALTED', say(task.coordRefusals))
}

/** Refuses what can't be done at all, and commands that are forbidden even if the user agrees. */
function checkKind(task: ActiveCuTask, turn: Turn, action: CuAction): string | null {
  const impossible = whyImpossible(task, turn, action)
  if (!impossible) return null
  const [event, feedback] = impossible
  turn.events.push(event)
  noteTurn(task, turn, 'refused', action)
  showOnCard(task, turn, 'refused', action)
  return feedback
}

function whyImpossible(
  { targetApp, typedLine }: ActiveCuTask,
  { seen }: Turn,
  action: CuAction,
): readonly [event: string, feedback: string] | null {
  const { type, ref, expect } = action
  if (!isClassifiedAction(type)) {
    const feedback = `The action '${type}' is not one this system can perform, and it cannot be approved. Use a different approach.`
    return [`unclassified-action:${type}`, feedback]
  }
  // The refusal comes before any question is asked, so no approval, earlier or new, can let such a
  // command through. typedLine is judged along with the action.
  const forbidden = isTerminal(targetApp) ? forbiddenTyping(typedLine, action) : null
  if (forbidden) {
    return ['forbidden-command', `${forbidden}\n\nNothing was typed, and the user can’t approve it.`]
  }
  // A number alone isn't enough: the control must also bear the name in expect, since after a
  // change of the list the same number can mean another one. So expect has to be filled in before
  // this gate; a control with a name doesn't match an undefined one.
  if (ref === undefined || seen.elements?.some(each => each.ref === ref && each.name === expect)) return null
  const name = expect === undefined ? '' : ` as "${expect}"`
  const feedback = `NOT executed: element ${ref} isn't listed${name}. Take one of the list, or use the pointer.`
  return ['unlisted-element', feedback]
}

interface Excess {
  readonly actionClass: string
  readonly reason: string
  readonly kind: string
  readonly exceeds: string
}

/** How an action goes beyond what the task was declared for, and beyond the window in which it began. */
function excessesOf(task: ActiveCuTask, { seen }: Turn, action: CuAction): Excess[] {
  const { effect, windowTitle, otherWindows } = task
  const found: Excess[] = []
  const violation = effectViolation(effect, action)
  if (violation) {
    const kind = `declared ${effect}`
    found.push({ actionClass: actionClassOf(action), reason: violation, kind, exceeds: String(effect) })
  }
  const title = seen.windows[0]?.title
  // Only a title that otherWindows holds is an excess. A window with a title that is neither there
  // nor the first one, such as a dialog opened since, raises nothing here.
  if (title && title !== windowTitle && otherWindows.includes(title)) {
    const reason = `the task began in window "${windowTitle}" but this action targets window "${title}" — beyond what the request described`
    // The title is part of the class, so that leave for "Invoices" doesn't cover a third window.
    found.push({ actionClass: `window:${title}`, reason, kind: 'scope', exceeds: 'REQUEST' })
  }
  return found
}

async function checkScope(task: ActiveCuTask, turn: Turn, planned: Planned): Promise<Verdict> {
  // The search leaves traces: for each excess that it passes over, isAllowed adds the class to the
  // task and an event to the turn.
  const excess = excessesOf(task, turn, planned[0]).find(each => !isAllowed(task, turn, each.actionClass))
  return excess ? escalate(task, turn, planned, excess) : PASSES
}

/** Whether the user has already allowed actions of this class, in this task or for good. */
function isAllowed(task: ActiveCuTask, { events }: Turn, actionClass: string): boolean {
  const { effectOverrides, workspaceId, targetApp } = task
  const isKnown = effectOverrides.has(actionClass)
  if (!isKnown && !hasStandingGrant(workspaceId, actionClass, targetApp)) return false
  // A standing grant is taken over into the task. Later actions of the class are then
  // 'preapproved' without another look at the table, and a grant revoked in the meantime still
  // holds here.
  effectOverrides.add(actionClass)
  events.push(`escalation-${isKnown ? 'preapproved' : 'standing-grant'}:${actionClass}`)
  return true
}

async function escalate(task: ActiveCuTask, turn: Turn, planned: Planned, excess: Excess): Promise<Verdict> {
  const [action] = planned
  const { actionClass, reason, kind, exceeds } = excess
  turn.events.push(`effect-escalation:${actionClass}`)
  // Whoever allows one command for good would allow all others with it.
  const isOnce = isTerminal(task.targetApp)
  const forGood = isOnce
    ? ''
    : ` always allow ${actionClass} in ${task.targetName} (revocable in Governance),`
  const rationale = `This ${kind} task attempted: ${reason}. Approve THIS action only,${forGood} or decline to steer.`
  const decision = await askAbout(
    task,
    turn.seen,
    planned,
    {
      actionType: action.type === 'key' ? `key (${action.key})` : action.type,
      rationale,
      flags: [`escalation:${actionClass}`],
      escalation: {
        header: `ESCALATION — EXCEEDS ${exceeds.toUpperCase()} CLASS`,
        ...(!isOnce && { allLabel: 'ALWAYS ALLOW HERE' }),
      },
    },
    `Stopped while escalation approval #${task.iteration} was pending.`,
  )
  // Comes before declineExcess waits for the user's reason, so that the answer is recorded even if
  // the task is stopped during that wait.
  noteEvidence(task, action, excess, decision)
  switch (decision) {
    case 'decline':
      return declineExcess(task, turn, action, excess)
    case 'approve-all':
      return { passes: true, isApproved: true, feedback: allowForGood(task, turn, actionClass) }
    default:
      // effectOverrides stays as it was, so the next action of this class is asked about again.
      turn.events.push('escalation-approved-once')
      return { passes: true, isApproved: true }
  }
}

const EVIDENCE = { approve: 'approved', 'approve-all': 'overridden', decline: 'rejected' } as const

function noteEvidence(
  { workspaceId, agentId, targetApp, taskId, iteration, effect }: ActiveCuTask,
  { type }: CuAction,
  { actionClass, reason }: Excess,
  decision: Answer,
): void {
  insertTrustEvidence({
    workspaceId,
    actionCategory: `cu_escalation:${actionClass}`,
    platformId: targetApp,
    capabilityId: 'computer_use_task',
    agentId,
    decision: EVIDENCE[decision],
    context: { taskId, iterationN: iteration, actionType: type, reason, declaredEffect: effect },
  })
}

/**
 * Allows an action's class from now on. Some classes can't be allowed for later tasks; they hold until this one ends.
 */
function allowForGood(task: ActiveCuTask, { events }: Turn, actionClass: string): string | undefined {
  // The task gets the class first, whatever grantClass says. For 'window:Invoices' it refuses to
  // remember, yet the approval holds until the task ends, and the model gets a note about that.
  task.effectOverrides.add(actionClass)
  events.push(`escalation-class-widened:${actionClass}`)
  const grant = grantClass(task.workspaceId, actionClass, task.targetApp, task.taskId)
  events.push(`class-grant-${grant.granted ? 'standing' : 'task-only'}:${actionClass}`)
  return grant.granted
    ? undefined
    : `Note: '${actionClass}' was approved for this task only — ${grant.reason}.`
}

async function declineExcess(
  task: ActiveCuTask,
  turn: Turn,
  action: CuAction,
  { reason }: Excess,
): Promise<Verdict> {
  turn.events.push('escalation-declined')
  const told = await hearWhy(task, turn, {
    action,
    what: `the escalated ${action.type}`,
    stopped: `Stopped after declining escalated action #${task.iteration}.`,
    resumed: 'resumed',
    event: 'escalation-declined',
  })
  const feedback = `${told}. Your last action exceeded the declared '${task.effect}' class (${reason}). Continue within the declared class.`
  return { passes: false, feedback }
}

/** What follows the first action is asked about with it: the user sees the whole turn. */
function asksInMode({ mode, approveAll }: ActiveCuTask, turn: Turn, [first, ...others]: Planned): boolean {
  // In semi-auto mode, approveAll silences only the flagged actions behind the first; a flagged
  // first one is still asked about. For 'x' followed by BackSpace, the question comes at 'x'
  // unless approveAll is set. Modes other than these two never ask.
  if (mode === 'supervised') return !approveAll
  const isFlagged = (action: CuAction) => flagsOf(turn, action).length > 0
  return mode === 'semi-auto' && (isFlagged(first) || (!approveAll && others.some(isFlagged)))
}

/**
 * Goes by the modal state that belongs to the turn's picture, so that all questions of one turn
 * judge by the same state.
 */
const flagsOf = ({ seen }: Turn, action: CuAction) =>
  flaggedClassesFor(action, { modalPresent: seen.ax.modalPresent })

async function askForApproval(task: ActiveCuTask, turn: Turn, planned: Planned): Promise<Verdict> {
  const [action] = planned
  const decision = await askAbout(
    task,
    turn.seen,
    planned,
    {
      actionType: action.type,
      rationale: turn.rationale ?? '',
      flags: [...new Set(planned.flatMap(each => flagsOf(turn, each)))],
    },
    `Stopped while action approval #${task.iteration} was pending.`,
  )
  if (decision === 'approve-all') {
    // Ends the questions of the mode, not those of checkScope: no class is added to
    // effectOverrides, so an action beyond the declared effect still escalates.
    task.approveAll = true
    turn.events.push('approve-all')
  }
  if (decision !== 'decline') return { passes: true, isApproved: true }
  turn.events.push('user-declined-action')
  const told = await hearWhy(task, turn, {
    action,
    what: `action #${task.iteration}`,
    stopped: `Stopped after declining action #${task.iteration}.`,
    resumed: 'resumed without new instructions',
    event: 'decline-steer',
  })
  const feedback = `${told}. Reassess the current screen and continue the task accordingly — do not repeat the declined action unless the instruction asks for it.`
  return { passes: false, feedback }
}
