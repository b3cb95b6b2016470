import type { CuAction } from '../../contract/index.ts'
import { awaitCard, awaitUser } from './acting.ts'
import { closeApproval, showApproval } from './approval.ts'
import { note, noteTurn, type Turn } from './audit.ts'
import { broadcast } from './news.ts'
import { type ActiveCuTask, TaskEnd } from './task.ts'
import type { ApprovalDecision, ApprovalPayload } from './types.ts'

export type Answer = Exclude<ApprovalDecision, 'cancelled'>
/** An action, with those that follow it without another question. */
export type Planned = readonly [CuAction, ...CuAction[]]

type Question = Omit<ApprovalPayload, 'iterationN' | 'targetName' | 'actions'>

/** Asks beside the target's window. `stopped` is what a stop is told as meanwhile. */
export async function ask(
  task: ActiveCuTask,
  actions: Planned,
  question: Question,
  stopped: string,
): Promise<Answer> {
  const { taskId, iteration: iterationN, mode, targetName, window } = task
  const { rationale, flags, escalation } = question
  const { decision, displayId } = showApproval({ ...question, actions, iterationN, targetName }, window)
  broadcast('cu:actionPending', {
    ...{ taskId, iterationN, action: actions[0], rationale, flags, mode },
    ...(escalation ? { escalation: true } : { popupDisplayId: displayId }),
  })
  try {
    const answer = await awaitUser(task, stopped, decision)
    if (answer === 'cancelled') throw new TaskEnd('STOPPED', stopped)
    return answer
  } finally {
    closeApproval()
  }
}

interface Declined {
  readonly action: CuAction
  /** As it stands in "The user declined …". */
  readonly what: string
  readonly stopped: string
  readonly resumed: string
  readonly event: string
}

/** After a refusal, the user can say what to do instead. Answers a sentence for the model. */
export async function hearWhy(task: ActiveCuTask, turn: Turn, declined: Declined): Promise<string> {
  const { action, what, stopped, resumed, event } = declined
  const { taskId, iteration: iterationN } = task
  noteTurn(task, turn, 'declined', action)
  broadcast('cu:taskPaused', { taskId, iterationN, actionType: action.type })
  const word = await awaitCard(task, stopped)
  const instruction = word.type === 'steer' ? word.instruction.trim() : ''
  const told = `The user declined ${what} and ${instruction ? `says: ${instruction}` : resumed}`
  note(task, {
    outcome: 'steer',
    actionType: word.type,
    actionParams: { instruction: instruction || null },
    rationale: told,
    guardrailEvents: [event],
  })
  broadcast('cu:taskResumed', { taskId, note: told })
  return told
}
