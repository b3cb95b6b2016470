import { markOfWork } from '../../../../contract/naming.ts'
import { workOfSkill } from '../../../../contract/skills.ts'
import { requestOf, type Task, type TaskFilter } from '../../../../contract/tasks.ts'
import { ANYBODY, markedAsWorkOf, STRANGERS, withQuotesMarked } from '../../../../contract/workOf.ts'
import { isTaskAsking } from '../../../agentWork/serviceActions/index.ts'
import { listInstalledSkills } from '../../../agentWork/skills/index.ts'
import {
  getWorkflowRun,
  listWaitingAndFailed,
  listWorkflows,
  whyStopped,
} from '../../../agentWork/workflows/index.ts'
import { learnersOf } from '../../../frame/events/index.ts'
import {
  getChiefConfig,
  getComputerUseEnabled,
  getMemoryManagerConfig,
} from '../../../frame/settings/index.ts'
import { activeRoot } from '../../../frame/storage/index.ts'
import { firstWords, fold, localMinute } from '../../../frame/text/index.ts'
import { findByRoot, loadRegistry } from '../../../keeping/workspaces/index.ts'
import { listProviders } from '../../../models/providers/index.ts'
import { listAgents } from '../../../records/agents/index.ts'
import { getActiveContext, getProject } from '../../../records/organisation/index.ts'
import { listTasks, ownWordsIn } from '../../../records/tasks/index.ts'
import { type ActiveTaskInfo, getActiveTaskInfo } from '../../../screens/screenTasks/index.ts'
import { listNamedConnections } from '../../../services/connections/index.ts'
import { hasComputerUse } from './capabilities.ts'
import { LIVE_STATE } from './instructions.ts'

const SHOWN_WORKFLOWS = 15
const SHOWN_TASKS = 5
/** How many tasks are read to find those that are shown, or to count them. */
const READ_TASKS = 50

const shortId = (id: string) => id.slice(0, 8)

/** Who reads the text. That decides what is in it. */
interface Reader {
  readonly workspaceId: string
  /** A model with little room. */
  readonly isShort: boolean
  /** Which agents' work is told, by its request. All of it when absent. */
  readonly isNamed?: ((request: string) => boolean) | undefined
}

type Block = (reader: Reader) => readonly string[]

/** How many agents are described in a short prompt. Of the others, it has only the names. */
const DESCRIBED = 20

/** The parts of the text. If one can't be read, the others are still there. */
const BLOCKS: readonly Block[] = [
  roster,
  memoryManager,
  workspace,
  project,
  providers,
  workflows,
  connections,
  skills,
  runningTasks,
  waitingTasks,
  endedTasks,
  screenTask,
  consent,
]

const RULE =
  'Grounding rule: only the agents listed above exist. An agent, workflow or connection that the user names and that is not listed does not exist: say so, unless its list ends with “and more”. What you say about state comes from this block and from the capability results of this conversation, never from a memory of other sessions. Behind finished work stands what has come of it, such as “Only text”: nothing else was sent or changed, whatever its result says.'

/** The workspace as it is now. */
export function buildGroundingContext(reader: Reader): string {
  const blocks = BLOCKS.flatMap(block => {
    try {
      // A line break in a name would begin a line of its own, such as a heading.
      return block(reader).map(line => line.replace(/[\r\n\u2028\u2029]+/g, ' '))
    } catch (error) {
      console.warn(`[Chief] the prompt goes without its ${block.name} block:`, error)
      return []
    }
  })
  const heading = `${LIVE_STATE} (ground truth — never contradict or extend this)`
  return ['', heading, ...blocks, '', RULE].join('\n')
}

const MORE =
  '- … and more that are not listed: what the user names may be one of them, and goes by that name.'

/** The first lines of a list. The model would otherwise say that nothing else exists. */
const firstOf = <T>(all: readonly T[], most: number, tell: (each: T) => string): readonly string[] => [
  ...all.slice(0, most).map(tell),
  ...(all.length > most ? [MORE] : []),
]

const orElse = (lines: readonly string[], none: string) => (lines.length > 0 ? lines : [none])

function roster({ workspaceId, isShort }: Reader): readonly string[] {
  try {
    const all = listAgents(workspaceId)
    const agents =
      isShort && all.length > DESCRIBED
        ? [all.map(({ name }) => name).join(', ')]
        : all.map(
            ({ name, id, role, status }) =>
              `- ${name} — id ${shortId(id)}, ${role.jobTitle || 'no job title'}, status ${status}`,
          )
    const heading = '### Agent roster (the ONLY agents that exist)'
    return [heading, ...orElse(agents, '(No agents exist in this workspace.)')]
  } catch (error) {
    return ['### Agent roster', `(roster read failed: ${(error as Error).message})`]
  }
}

/** The memory manager. The user has given it a name, so the chief has to know that it isn't an agent. */
function memoryManager(): readonly string[] {
  const { agentName, onboardingComplete } = getMemoryManagerConfig()
  if (!onboardingComplete || !agentName) return []
  const about = 'writes notes on finished tasks. It is no agent, and takes no tasks.'
  return ['### Memory Manager', `- ${agentName} ${about}`]
}

function workspace(): readonly string[] {
  const root = activeRoot()
  const registered = loadRegistry().map(({ name }) => name)
  return [
    '### Workspace',
    `- Active workspace: ${findByRoot(root)?.name ?? '(unregistered)'} at ${root}`,
    ...(registered.length > 1 ? [`- Registered workspaces: ${registered.join(', ')}`] : []),
  ]
}

function project(): readonly string[] {
  const { projectId } = getActiveContext()
  const name = projectId ? (getProject(projectId)?.name ?? projectId) : 'Default Workspace (unscoped)'
  return [`- Active project context: ${name}`]
}

function providers(): readonly string[] {
  const lines = listProviders().map(
    ({ name, vendor, defaultModel, enabled }) =>
      `- ${name} (${vendor}) — model ${defaultModel || 'unset'}${enabled ? '' : ', disabled'}`,
  )
  return ['### Providers', ...orElse(lines, '(none configured)')]
}

/** Workflows that look the same are listed without their ids. If the model had these, it would just take any of them. */
function workflows(): readonly string[] {
  const news = listWaitingAndFailed()
  const hasFailed = (id: string) => /failed/.test(news[id]?.ended ?? '')
  const listed = listWorkflows().filter(({ study }) => !study)
  const all = [...listed.filter(({ id }) => hasFailed(id)), ...listed.filter(({ id }) => !hasFailed(id))]
  const named = Map.groupBy(all, ({ name }) => fold(name))
  const lines = firstOf(all, SHOWN_WORKFLOWS, workflow => {
    const { name, status, triggerType, id, createdAt } = workflow
    const reason = whyStopped(workflow) ?? ''
    // A circle is told by the names of its steps, one after another.
    const stopped = reason.includes(' → ') ? markedAsWorkOf(ANYBODY, reason) : withQuotesMarked(reason)
    const isAlone = named.get(fold(name))?.length === 1
    const which = isAlone ? `id ${shortId(id)}` : `made ${localMinute(new Date(createdAt))}`
    const failed = hasFailed(id)
      ? `, ${news[id]?.ended === 'failed' ? 'its last run' : 'one of its runs'} has FAILED`
      : ''
    return `- "${name}" — ${status}${failed}${stopped ? `, but can't start: ${stopped}` : ''}, trigger ${triggerType}, ${which}`
  })
  return ['### Workflows', ...orElse(lines, '(none)')]
}

function connections({ workspaceId }: Reader): readonly string[] {
  const lines = listNamedConnections(workspaceId).map(
    ({ name, hasCredentials, isValid }) =>
      `- ${name}${hasCredentials ? '' : ' (no credentials)'}${isValid === false ? ' (connection failed)' : ''}`,
  )
  return ['### Platform connections', ...orElse(lines, '(none)')]
}

function skills({ isShort }: Reader): readonly string[] {
  const installed = listInstalledSkills().map(skill => {
    const workOf = workOfSkill(skill)
    return { agentId: skill.agentId, id: workOf ? markedAsWorkOf(workOf, skill.skillId) : skill.skillId }
  })
  const names = [...new Set(installed.map(({ id }) => id))]
  const lines =
    isShort && installed.length > DESCRIBED
      ? [`${names.slice(0, DESCRIBED).join(', ')}${names.length > DESCRIBED ? ' and more' : ''}`]
      : installed.map(({ id, agentId }) => `- ${id} → agent ${shortId(agentId)}`)
  return lines.length > 0 ? ['### Installed skills', ...lines] : []
}

function asked(task: Task): string {
  const { study, workflowName = '' } = task.meta.step ?? {}
  return study
    ? `${study.learner} studies “${markedAsWorkOf(learnersOf(workflowName) ?? ANYBODY, workflowName)}”`
    : markedAsWorkOf(task.agentId, firstWords(ownWordsIn(requestOf(task)), 80))
}

const tasksFor = ({ workspaceId, isNamed = () => true }: Reader, filter: TaskFilter): readonly Task[] =>
  listTasks(workspaceId, filter).filter(task => isNamed(asked(task)))

/** Who does a task, for a model that may not read its words. */
const by = ({ agentName, meta }: Task) => (meta.step?.study ? '' : ` (${agentName})`)

function runningTasks(reader: Reader): readonly string[] {
  const running = tasksFor(reader, { status: 'running', limit: SHOWN_TASKS + 1 })
  const lines = firstOf(running, SHOWN_TASKS, task => {
    // Who says yes to that question here mustn't be taken to order the same again.
    const state = isTaskAsking(task.id) ? ` — waits for the user to answer ${IN_ITS_BOX}` : ''
    return `- ${shortId(task.id)}: ${asked(task)}${by(task)}${state}`
  })
  return lines.length > 0 ? ['### Currently running tasks', ...lines] : []
}

function waitingTasks(reader: Reader): readonly string[] {
  const found = (['paused_approval', 'paused_decision'] as const).map(status =>
    tasksFor(reader, { status, limit: SHOWN_TASKS + 1 }),
  )
  const waiting = found.flatMap(tasks => tasks.slice(0, SHOWN_TASKS))
  const steps = Map.groupBy(waiting, ({ id, meta }) => meta.step?.id ?? id)
  const isOneOfMany = ({ meta }: Task) => (steps.get(meta.step?.id ?? '')?.length ?? 0) > 1
  const lines = waiting.map(task => {
    const run = getWorkflowRun(task.workflowRunId ?? '')
    const { study, workflowName } = task.meta.step ?? {}
    const came = run
      ? `, workflow ${shortId(run.workflowId)}${study ? '' : ` “${workflowName}”`}, came ${localMinute(new Date(run.startedAt))}`
      : ''
    const id = isOneOfMany(task) ? '' : `${shortId(task.id)}: `
    return `- ${id}${asked(task)} (${task.agentName}${came})`
  })
  if (lines.length === 0) return []
  return [
    '### Workflow steps that wait for the user',
    ...lines,
    ...(found.some(({ length }) => length > SHOWN_TASKS) ? [MORE] : []),
    ...(waiting.some(isOneOfMany) ? [BY_SUBJECT] : []),
  ]
}

/**
 * Waiting steps that look the same are listed without their ids. If the model had these, it would just take any of
 * them.
 */
const BY_SUBJECT =
  'Those without an id wait at the same step, each for a mail or event of its own. Name one by nothing but the user’s words for its subject or its sender, such as “Carl”.'

/**
 * The tasks that have ended last, since users ask about a result as soon as it is there. Before them stand those that have
 * failed since yesterday, and how many: “Did everything work last night?”
 */
function endedTasks(reader: Reader): readonly string[] {
  const yesterday = new Date()
  yesterday.setDate(yesterday.getDate() - 1)
  yesterday.setHours(0, 0, 0, 0)
  // Studies are left out. They are listed while they last, and their end is an event.
  const [done = [], allFailed = []] = (['done', 'error'] as const).map(status =>
    tasksFor(reader, { status, past: null, limit: READ_TASKS, brief: true }).filter(
      ({ meta }) => !meta.step?.study,
    ),
  )
  const failed = allFailed.filter(task => endOf(task) >= yesterday)
  const latest = [...done, ...allFailed.slice(failed.length)].toSorted((a, b) => +endOf(b) - +endOf(a))
  const tell = (task: Task) => {
    const { changed, unanswered } = task.meta
    const isOpen = changed?.length || unanswered
    const ending = task.status === 'done' ? ['done', markOfWork(task)] : ['failed', isOpen && HALF_DONE]
    const at = localMinute(endOf(task))
    return `- ${shortId(task.id)}: ${asked(task)} (${[task.agentName, ...ending, at].filter(Boolean).join(', ')})`
  }
  const others = failed.length - SHOWN_TASKS
  const lines = [
    ...failed.slice(0, SHOWN_TASKS).map(tell),
    ...(others > 0
      ? [
          `- … and ${others}${others + SHOWN_TASKS < READ_TASKS ? '' : ' or'} more that have failed since yesterday`,
        ]
      : []),
    ...firstOf(latest, SHOWN_TASKS, tell),
  ]
  return lines.length > 0 ? ['### Tasks that ended lately', ...lines] : []
}

const endOf = ({ completedAt, createdAt }: Task) => new Date(completedAt ?? createdAt)

/** Else the model tells that nothing has happened, and offers to do it again. */
const HALF_DONE = 'but some or all of it may have been done: read it before you offer to repeat it'

/** The task on the screen. The user may answer it in the conversation instead of on its card. */
function screenTask({ isNamed = () => true }: Reader): readonly string[] {
  const task = getActiveTaskInfo()
  if (!task || !isNamed(task.goal)) return []
  const goal = firstWords(task.goal, 80)
  // After a page was read, this is still the chief's own wording: as strangers', no model would hear what is under way.
  const workOf = task.workOf?.replace(STRANGERS, '').trim()
  const told = workOf ? markedAsWorkOf(workOf, goal) : goal
  return ['### Computer-use task under way', `- ${told} — ${stateOf(task)}`]
}

const NOT_HERE = 'a yes or no in this conversation doesn’t reach it, so tell them where it is'
const IN_ITS_BOX = `the question in its own window. Only they can, there; ${NOT_HERE}`

function stateOf({ isAsking, isWaiting }: ActiveTaskInfo): string {
  if (isAsking) {
    return `waits for the user to answer the question that stands beside the application. Only they can, with APPROVE or DECLINE there; ${NOT_HERE}`
  }
  return isWaiting
    ? 'paused until the user answers or instructs it; what they say about it here goes to it through cu.steer'
    : 'running; it hears nothing until it pauses, so a change means cu.stop and a new task'
}

function consent(): readonly string[] {
  const state = (isOn: boolean) => (isOn ? 'ON' : 'OFF')
  return [
    '### Consent state',
    `- Computer Use master toggle: ${hasComputerUse() ? state(getComputerUseEnabled()) : 'changes nothing, since this needs macOS or Windows'}`,
    `- In-app control: ${state(getChiefConfig().inAppControl)}`,
  ]
}
