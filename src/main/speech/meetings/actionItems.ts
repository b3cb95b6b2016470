import { WEB_SEARCH } from '../../../contract/ai.ts'
import type { ActionItem, Agent, ApprovedActionItem, MeetingRow, Task } from '../../../contract/index.ts'
import { runAiDispatch } from '../../agentWork/dispatch/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { addEvent } from '../../frame/events/index.ts'
import { getChiefConfig } from '../../frame/settings/index.ts'
import { CHIEF_NAME, DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { localMinute } from '../../frame/text/index.ts'
import { chooseProvider } from '../../models/asking/index.ts'
import { getAgent, listAgents } from '../../records/agents/index.ts'
import { createTask, getTask, noteOutsideWords, updateTask } from '../../records/tasks/index.ts'
import { getMeeting } from './records.ts'

/** The agent of that name, if there is one: most things are for people. */
export function suggestAssignee(
  who: string | null,
): Pick<ActionItem, 'suggestedAgentId' | 'suggestedAgentName'> {
  const name = who?.trim().toLowerCase()
  const agent = name ? listAgents(DEFAULT_WS_ID).find(each => each.name.trim().toLowerCase() === name) : null
  return { suggestedAgentId: agent?.id ?? null, suggestedAgentName: agent?.name ?? null }
}

/** Makes a task of each item that the user has approved, and starts it. If one fails, the others start all the same. */
export function approveActionItems(meetingId: string, items: readonly ApprovedActionItem[]) {
  const meeting = getMeeting(meetingId)
  if (!meeting) throw new ExplainedError('NOT_FOUND')
  const created: { taskId: string; text: string; agentName: string | null }[] = []
  let failure: string | undefined
  for (const item of items) {
    try {
      const task = assign(item, meeting)
      created.push({ taskId: task.id, text: task.text, agentName: task.agentName })
    } catch (error) {
      failure = forUser(error, 'meeting: approve action items')
    }
  }
  if (failure && created.length === 0) throw new ExplainedError(failure)
  return { created }
}

function assign({ what, when, agentId }: ApprovedActionItem, { title, startedAt }: MeetingRow): Task {
  const agent = assignee(agentId)
  // Without one, nothing would begin, and the user hears now what is missing.
  chooseProvider('text', { caller: 'meeting:approveActionItems', agent })
  const { id, name: agentName, color: agentColor, workspaceId, aiPermissions } = agent
  // Items say “tomorrow”, and can be approved weeks later.
  const held = new Date(startedAt)
  const day = `${held.toLocaleDateString('en', { weekday: 'long' })}, ${localMinute(held).slice(0, 10)}`
  const text = `${what}${when ? ` — due ${when}` : ''} (from meeting "${title}" on ${day})`
  // Whoever has invited the user chose the title, and the chief's prompt would tell it as our own words.
  noteOutsideWords(text)
  const tools = aiPermissions.allowedTools.includes(WEB_SEARCH.name) ? [WEB_SEARCH] : undefined
  const task = db.transaction(() => {
    const made = createTask({ workspaceId, text, agentId: id, agentName, agentColor, meta: { tools } })
    addEvent({ workspaceId, type: 'TaskQueued', payload: { taskId: made.id, agentName } })
    return made
  })
  void runAiDispatch({ ...task, taskId: task.id, agentId: id, providerId: '', model: '', tools }).then(
    answer => {
      // A dispatch that was refused before it began has not touched the task, which would stay pending for ever.
      if (!answer.success && getTask(task.id)?.status === 'pending') {
        updateTask(task.id, { status: 'error', error: answer.error })
      }
    },
  )
  return task
}

/** The agent that was chosen, or else the chief. */
function assignee(agentId: string | undefined): Agent {
  const chosen = agentId && getAgent(agentId)
  if (chosen) return chosen
  const { agentId: chiefId } = getChiefConfig()
  const chief = chiefId && getAgent(chiefId)
  if (!chief)
    throw new ExplainedError(`There is no agent for this yet. Set up ${CHIEF_NAME}, or choose another one.`)
  return { ...chief, name: CHIEF_NAME }
}
