import type { ProposedTask } from '../../../../shared/conversation/entry.ts'
import { messageOf } from '../../../../shared/index.ts'
import { conversations } from '../talk/conversations.ts'
import { runs } from './runs.ts'

/** A task that hasn't begun so long after it was accepted never will. */
const START_CONFIRM_TIMEOUT_MS = 15_000

const UNCONFIRMED =
  'The engine did not confirm this task started. It may have failed before beginning — check Settings → Control for computer-use availability.'

/** Notes in the conversation what has become of a proposed task. */
export function changeTask(conversation: string, { proposal }: ProposedTask, change: Partial<ProposedTask>) {
  conversations.change(conversation, last => ({
    ...last,
    entries: last.entries.map(entry =>
      entry.by === 'chief' && entry.task?.proposal.id === proposal.id
        ? { ...entry, task: { ...entry.task, ...change } }
        : entry,
    ),
  }))
}

export async function startScreenTask(conversation: string, task: ProposedTask): Promise<void> {
  if (task.isStarting) return
  const change = (next: Partial<ProposedTask>) => changeTask(conversation, task, next)
  change({ isStarting: true, error: null })
  try {
    const taskId = await ask(conversation, task)
    change({ taskId, isStarting: false })
    setTimeout(() => runs.get(taskId) || change({ error: UNCONFIRMED }), START_CONFIRM_TIMEOUT_MS)
  } catch (error) {
    change({ isStarting: false, error: messageOf(error) })
  }
}

async function ask(sessionId: string, { proposal, mode = 'supervised' }: ProposedTask): Promise<string> {
  const {
    id: proposalId,
    goal,
    targetApp,
    consent,
    effect,
    filesystemExpectation,
    expectationType,
  } = proposal
  const { chief, computerUse } = window.tavik
  const { agentId } = await chief.getConfig()
  const answer = await computerUse.start({
    ...{ agentId: agentId ?? '', sessionId, proposalId, goal, targetApp, mode, consent, effect },
    ...(filesystemExpectation && { filesystemExpectation, expectationType }),
  })
  if (!answer.ok) throw new Error(answer.reason || 'Failed to start.')
  return answer.taskId
}

/** Stops the task. That it has ended is reported by itself, so only a failure to stop it is noted here. */
export async function stopTask(conversation: string, task: ProposedTask): Promise<void> {
  const answer = await window.tavik.computerUse.stop()
  if (!answer.ok)
    changeTask(conversation, task, { error: answer.reason || 'No computer-use task is running.' })
}

/** Lets a task go on that waits, with an instruction or as it is. */
export async function goOn(taskId: string, instruction = ''): Promise<void> {
  const { steer, resume } = window.tavik.computerUse
  // The question goes at once, since the task may first look at the screen before it reports that it goes on.
  runs.change(taskId, run => ({ ...run, pause: undefined }))
  await (instruction ? steer(instruction) : resume())
}
