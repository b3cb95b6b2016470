import type { StepEdge, Task, WorkflowStep } from '../../../../contract/index.ts'
import { takenTogether } from '../../../../contract/joins.ts'
import { plainInputOf } from '../../../../contract/tasks.ts'
import { getTask, getWorkflowRunTasks, updateTask } from '../../../records/tasks/index.ts'
import { withoutScope } from '../../skills/index.ts'
import { loadJoinState } from '../store/runs.ts'
import { getWorkflowStep } from '../store/steps.ts'
import { handedTo, isSame } from './decision.ts'
import { type Handoff, labelledOutput } from './instruction.ts'
import { type Run, tellWindows } from './live.ts'
import { agentOf, type Job, newJob, newTask } from './newJob.ts'
import { detectCycles, nameOfStep, type Plan, parentsOf, stepById, stepOfTask } from './plan.ts'

/**
 * The job of a step where several ways meet, if its time has come: with the last of its parents, or with the first.
 * Until then its task waits.
 */
export function jobsAtJoin(run: Run, step: WorkflowStep): Job[] {
  const taskId = run.tasks.get(step.id)
  const waiting = taskId ? getTask(taskId) : null
  const hasBegun = taskId !== undefined && waiting?.status !== 'waiting_join'
  const arrived = hasBegun ? [] : arrivedAt(run, step)
  if (arrived.length === 0) return []

  const others = missing(run, step, arrived)
  if (others.length === 0 || step.joinMode === 'any') {
    return [newJob(run, step, agentOf(step), gathered(run, arrived), waiting)]
  }
  const [n, total] = [arrived.length, arrived.length + others.length]
  const text = `⏳ Waiting for join (${n}/${total} complete)\nStill waiting on: ${others.join(', ')}`
  if (waiting) updateTask(waiting.id, { text })
  else {
    const task = newTask(run, step, agentOf(step), { text, status: 'waiting_join' })
    const { name: stepName, stepOrder } = step
    tellWindows(run, { type: 'stepWaiting', taskId: task.id, stepOrder, stepName, n, total })
  }
  return []
}

/**
 * The jobs of steps that have waited for others, and now wait for none, since their user has changed what leads to them. Only
 * for when nothing else goes on in the run: until then, the user may still be at it.
 */
export const jobsThatWaited = (run: Run): Job[] =>
  getWorkflowRunTasks(run.id, 'waiting_join').flatMap(task => {
    const step = stepOfTask(run.plan, task)
    return step ? jobsAtJoin(run, step) : []
  })

/** What has come from the steps that lead to this one now, in the order in which it came. */
function arrivedAt(run: Run, step: WorkflowStep): ReturnType<typeof loadJoinState> {
  const { plan, tasks } = run
  const parents = parentsOf(plan, step)
  const noted = loadJoinState(run.id, step.id).filter(({ parentStepId }) => parents.includes(parentStepId))
  const others = parents.filter(id => !noted.some(({ parentStepId }) => parentStepId === id))
  return [
    ...noted,
    ...others.flatMap(parentStepId => {
      const parent = stepById(plan, parentStepId)
      const task = getTask(tasks.get(parentStepId) ?? '')
      const result = parent && task && handedTo(plan, step, parent, task)
      return typeof result === 'string' ? { parentStepId, result } : []
    }),
  ]
}

function gathered(run: Run, arrived: ReturnType<typeof arrivedAt>): Handoff {
  const { plan } = run
  const texts = arrived.map(({ parentStepId, result }) =>
    labelledOutput(stepById(plan, parentStepId), result),
  )
  return { text: texts.join('\n\n'), ...handoffFrom(run, arrived) }
}

/** What is known of what these steps have handed on, and the text alone. */
export function handoffFrom(
  { id, plan }: Run,
  arrived: readonly { readonly parentStepId: string; readonly result: string }[],
): Omit<Handoff, 'text'> {
  const handed = new Map(arrived.map(({ parentStepId, result }) => [parentStepId, result]))
  const tasks = getWorkflowRunTasks(id).filter(({ meta }) => handed.has(meta.step?.id ?? ''))
  // What was written once can come by several ways.
  const texts = new Set(
    tasks.map(task => textFrom(plan, task, handed.get(task.meta.step?.id ?? ''))).filter(Boolean),
  )
  return {
    isFromOutside: tasks.some(isFromOutside),
    // Earlier versions let one be removed for good while the run was under way.
    plain: tasks.length < handed.size ? undefined : [...texts].join('\n\n'),
    brokenOff: tasks.map(whyBrokenOff).find(Boolean),
  }
}

function textFrom(plan: Plan, task: Task, handedOn = ''): string {
  if (task.status === 'cancelled') return ''
  // Decisions that have waited since an earlier version don't say that they pass on what they were about.
  const passesOn = task.meta.step?.passesOn || stepOfTask(plan, task)?.nodeType === 'decision'
  // The user may have decided otherwise than the task's own result says.
  return (passesOn && plainInputOf(task)) || withoutScope(handedOn)
}

/** What has acted in a service was agreed to as it was. */
const whyBrokenOff = ({ meta }: Task): string | undefined =>
  meta.brokenOff ?? (meta.changed ? undefined : meta.step?.brokenOff)

/**
 * Whether a step passes on text from a service or the web, or something that was made of it: a translation still says the same.
 * Its task knows that, whatever has become of the step since. What has acted in a service notes what it has changed, be it
 * nothing.
 */
const isFromOutside = ({ meta }: Task): boolean =>
  meta.changed !== undefined || meta.webSearchUsed || meta.step?.isFromOutside === true

/**
 * The names of the earlier steps from which this one is still waiting for a result. Where an answer has led here, these are none that
 * only follow another one. What an answer has ended is still waited for, and so the step never begins.
 */
function missing(run: Run, step: WorkflowStep, arrived = arrivedAt(run, step)): string[] {
  const { plan, tasks } = run
  const hasArrived = (id: string) => arrived.some(({ parentStepId }) => parentStepId === id)
  const isTaken = ({ fromStepId, branchLabel }: StepEdge) => {
    const answer = getTask(tasks.get(fromStepId) ?? '')?.meta.step?.taken
    return answer ? isSame(branchLabel, answer) : !branchLabel && plan.begun.has(fromStepId)
  }
  // What has begun before a line was drawn to it doesn't follow that. So two ways only exclude each other if they do so by the
  // whole drawing, and by what was taken.
  const open = plan.edges.filter(way => isTaken(way) || !plan.begun.has(way.toStepId ?? ''))
  const waiting = plan.steps.filter(({ joinMode }) => joinMode === 'all').map(({ id }) => id)
  const rules = [plan.edges, open].map(lines => takenTogether(lines, new Set(waiting)))
  const ways = open.filter(({ toStepId }) => toStepId === step.id)
  // While the lines form a circle, nobody can tell what follows which answer.
  const used = detectCycles(plan) ? [] : ways.filter(way => hasArrived(way.fromStepId) && isTaken(way))
  const edges = ways.filter(way => used.every(each => rules.some(areTogether => areTogether(each, way))))
  return parentsOf({ ...plan, edges }, step)
    .filter(id => !hasArrived(id))
    .map(parentId => stepById(plan, parentId))
    .map(parent => (parent ? nameOfStep(parent) : '?'))
}

/** Why a task still waits where all else is done. */
export function whyNeverBegun(run: Run, task: Task): string {
  const step = stepOfTask(run.plan, task)
  const names = step ? missing(run, step).map(name => `“${name}”`) : []
  const known = step ?? getWorkflowStep(task.meta.step?.id ?? '')
  const subject = known ? `“${nameOfStep(known)}”` : 'This step'
  if (names.length === 0) return `${subject} never began: no other step leads to it any more.`
  return (
    `${subject} never began: it waits for all that lead to it, and nothing came from ${names.join(', ')}. ` +
    'Where a decision has gone another way, and this step is to begin all the same, draw a line to it for that answer, too.'
  )
}

/**
 * The steps that were left out, since their user has connected them in another way while the run stood before them. Where only
 * a decision leads to a step, it is none of them, nor is one behind a step that never began.
 */
export function disconnectedSteps({ id, plan, known, tasks }: Run): string[] {
  const left = new Set<string>()
  const begun = getWorkflowRunTasks(id).filter(({ status }) => status !== 'waiting_join')
  const ended = new Set(begun.map(({ meta }) => meta.step?.id))
  const leadsOn = (from: string) =>
    stepById(plan, from)?.nodeType !== 'decision' && (ended.has(from) || left.has(from))
  for (let before = -1; before < left.size; ) {
    before = left.size
    for (const step of plan.steps) {
      if (!known.has(step.id) || tasks.has(step.id)) continue
      const ways = plan.edges.filter(({ toStepId }) => toStepId === step.id)
      if (ways.length === 0 || ways.some(({ fromStepId }) => leadsOn(fromStepId))) left.add(step.id)
    }
  }
  return [...left].flatMap(each => stepById(plan, each) ?? []).map(nameOfStep)
}
