import type { CuAction, CuTaskPaused, ScreenPoint } from '../../../contract/index.ts'
import { getPlatformAdapter } from '../../frame/desktopAccess/index.ts'
import { clip } from '../../frame/text/index.ts'
import { awaitCard, awaitUser } from './acting.ts'
import { closeApproval, showApproval } from './approval.ts'
import { noteInAudit, noteTurn, showOnCard, type Turn } from './audit.ts'
import { CU_LIMITS } from './limits.ts'
import { broadcast } from './news.ts'
import type { Seen } from './observe.ts'
import { pointsOf } from './place.ts'
import { type ActiveCuTask, TaskEnd, withTimeLimit } from './task.ts'
import type { ApprovalDecision, ApprovalPayload } from './types.ts'

export type Answer = Exclude<ApprovalDecision, 'cancelled'>
/** An action, with those that follow it without another question. */
export type Planned = readonly [CuAction, ...CuAction[]]

type Question = Omit<ApprovalPayload, 'iterationN' | 'targetName' | 'actions' | 'aim'>

/** Asks about what the model wants to do after it has seen the screen. */
export async function askAbout(
  task: ActiveCuTask,
  seen: Seen,
  [first, ...others]: Planned,
  question: Question,
  stopped: string,
): Promise<Answer> {
  const { x, y, x2, y2 } = first
  const [point, end] = pointsOf(first, seen)
  if (!point) return askBesideTarget(task, [first, ...others], question, stopped)
  const points = [{ x, y }, ...(end ? [{ x: x2, y: y2 }] : [])] as ScreenPoint[]
  const named = { ...first, expect: await nameAt(task, point) }
  return askBesideTarget(
    task,
    [named, ...others],
    { ...question, aim: { picture: seen.screenshotPath, points } },
    stopped,
  )
}

const LONGEST_NAME = 80

/**
 * The name of what lies at a point, as the system tells it. The model may say that it saves, and press something else.
 */
async function nameAt(task: ActiveCuTask, point: ScreenPoint): Promise<string | undefined> {
  const find = () => getPlatformAdapter().nameAt(task.targetApp, point)
  const name = await withTimeLimit(task, 'nameAt', CU_LIMITS.STARTUP_STEP_TIMEOUT_MS, find)
  return name && clip(name, LONGEST_NAME)
}

/** Asks beside the target's window. `stopped` is what is reported if the user stops the task meanwhile. */
export async function askBesideTarget(
  task: ActiveCuTask,
  actions: Planned,
  question: Question & Pick<ApprovalPayload, 'aim'>,
  stopped: string,
): Promise<Answer> {
  const { taskId, iteration: iterationN, mode, targetName, window } = task
  const { rationale, flags, escalation } = question
  task.isAsking = true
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
    task.isAsking = false
    closeApproval()
  }
}

interface Declined {
  readonly action: CuAction
  /** Completes the sentence "The user declined …". */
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

/** The model has a question to the user, and can't go on without an answer. Returns it as a sentence for the model. */
export function hearAnswer(task: ActiveCuTask, turn: Turn, question: string): Promise<string> {
  noteTurn(task, turn, 'question')
  showOnCard(task, turn, 'question')
  const stopped = `Stopped while it asked: ${question}`
  const tell = (said: string) =>
    said
      ? `The user answers: ${said}`
      : 'The user leaves the answer to you. Go on, or state the result without a question.'
  return hear(task, { actionType: 'question', question }, { stopped, event: 'question', tell })
}

interface Hearing {
  /** What is reported if the user stops the task meanwhile. */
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
  noteInAudit(task, {
    outcome: 'steer',
    actionType: word.type,
    actionParams: { instruction: instruction || null },
    rationale: told,
    guardrailEvents: [event],
  })
  broadcast('cu:taskResumed', { taskId, note: told })
  return told
}
