import type { Agent, Task } from '../../../contract/index.ts'
import { projectOf } from '../../../contract/tasks.ts'
import { buildAgentContext } from '../../records/agents/index.ts'
import { getWorkflowRunTasks } from '../../records/tasks/index.ts'
import { getMemoryContext } from '../memory/index.ts'
import { buildSkillPromptLayers } from '../skills/index.ts'

const LANGUAGE = 'Write in the language of the request, unless you are told to use another one.'

const ONLY_WRITES =
  "Only a text comes of this task: you can't send, store, book or change anything. If just a text is asked for, write that and nothing else. If more is asked for, write what helps with it, and say what is left for the user to do. Never say that it is done."

/** Signs of Markdown show in mails, and remarks to the user would be sent. */
const FOR_READERS =
  'What you write is put into a mail or a document exactly as it stands, and others read it there. Write that text and nothing else: no remark before or after it, and plain text without any Markdown.'

/** A step can be given what is new, such as a mail, and some models always search the web, whoever asks them. */
const NO_SEARCH =
  "You can't look anything up for this, neither on the web nor elsewhere, unless a search of the web is built into you. Where it asks for what is new, and that is neither given to you nor found, say that you don't know it."

/** For the user alone. What comes of a step may be sent to somebody else. */
const WHO_SEARCHES =
  'Then also tell the user how to get it: Kaelo can search the web, and so can agents with a model of Anthropic, once “web search” is switched on under Settings → Agents → Edit → AI Perms.'

/** The day alone: with the hour, vendors couldn't reuse what they have read of a prompt. */
const today = (): string => `Today is ${dayOf(new Date())}.`

function dayOf(time: Date): string {
  const date = time.toLocaleDateString('en-GB', { day: 'numeric', month: 'long', year: 'numeric' })
  return `${time.toLocaleDateString('en-GB', { weekday: 'long' })}, ${date}`
}

/**
 * From when “tomorrow” counts in a task that has waited for its user's yes, or in a run that has. Empty for one of today.
 */
export function whenAsked(task: Task | null): string {
  const run = task?.workflowRunId ? getWorkflowRunTasks(task.workflowRunId) : []
  const [first] = [task, ...run].flatMap(each => each?.createdAt ?? []).toSorted()
  const asked = first && new Date(first)
  if (!asked || asked.toDateString() === new Date().toDateString()) return ''
  return `This was asked for on ${dayOf(asked)}. Count “today”, “tomorrow” and the like from that day.`
}

/**
 * What the agent is and has learned, with its skills, and what it shares with the other agents. `isShort` is for models
 * that can't hold it all, and `share` the part of its skills' guidance that these can hold. `canSearch`: a search of the web
 * goes along.
 */
export function systemPromptFor(
  agent: Agent,
  taskText: string,
  task: Task | null,
  isShort = false,
  share = 1,
  canSearch = false,
): string {
  const { id, workspaceId } = agent
  const { alwaysLayer, injectedBodies } = buildSkillPromptLayers(id, taskText, share)
  return [
    buildAgentContext(id, 'task', task && projectOf(task), isShort).prompt,
    workStyle(agent),
    LANGUAGE,
    [today(), whenAsked(task)].join(' ').trim(),
    // What it has done in a service, it is to tell.
    task?.meta.changed ? '' : task?.meta.step?.isForReaders ? FOR_READERS : ONLY_WRITES,
    canSearch || task?.meta.changed ? '' : task?.meta.step ? NO_SEARCH : `${NO_SEARCH} ${WHO_SEARCHES}`,
    alwaysLayer,
    sharedMemory(workspaceId, id),
    injectedBodies,
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** How the agent works, for a prompt that its user has written none for. The default prompt leaves it out. */
function workStyle({ profile: { workStyle, systemPromptOverride } }: Agent): string {
  const style = workStyle.trim()
  return style && !systemPromptOverride?.trim() ? `How you work: ${style}` : ''
}

function sharedMemory(workspaceId: string, agentId: string): string {
  const lines = Object.entries(getMemoryContext(workspaceId, agentId)).map(
    ([key, value]) => `${key}: ${typeof value === 'object' ? JSON.stringify(value) : value}`,
  )
  return lines.length > 0 ? ['## Shared Memory', ...lines].join('\n') : ''
}
