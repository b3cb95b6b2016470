import type { CuAction, CuTaskPaused } from '../../contract/index.ts'
import { awaitCard, awaitUser } from './acting.ts'
import { closeApproval, showApproval } from './approval.ts'
import { note, noteTurn, show, type Turn } from './audit.ts'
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
export function hearWhy(task: ActiveCuTask, turn: Turn, declined: Declined): Promise<string> {
  const { action, what, stopped, resumed, event } = declined
  noteTurn(task, turn, 'declined', action)
  const tell = (said: string) => `The user declined ${what} and ${said ? `says: ${said}` : resumed}`
  return hear(task, { actionType: action.type }, { stopped, event, tell })
}

/** The model can't go on without its user. Answers a sentence for it. */
export function hearAnswer(task: ActiveCuTask, turn: Turn, question: string): Promise<string> {
  noteTurn(task, turn, 'question')
  show(task, turn, 'question')
  const stopped = `Stopped while it asked: ${question}`
  const tell = (said: string) =>
    said
      ? `The user answers: ${said}`
      : 'The user leaves the answer to you. Go on, or state the result without a question.'
  return hear(task, { actionType: 'question', question }, { stopped, event: 'question', tell })
}

interface Hearing {
  /** What a stop is told as meanwhile. */
  readonly stopped: string
  readonly event: string
  tell(said: string): string
}

async function hear(
  task: ActiveCuTask,
  about: Pick<CuTaskPaused, 'actionType' | 'question'>,
  { stopped, event, tell }: Hearing,
): Promise<string> {
  const { taskId, iteration: iterationN } = task
  broadcast('cu:taskPaused', { taskId, iterationN, ...about })
  const word = await awaitCard(task, stopped)
  const instruction = word.type === 'steer' ? word.instruction.trim() : ''
  const told = tell(instruction)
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
