/*
 * Turns workflow events, the list of tasks and the list of approvals into announcements. Workflow
 * events are told as they come, while the two lists are compared with the ids remembered from the
 * list before. Each effect therefore updates its remembered ids whenever its list changes.
 */
import { useEffect, useRef } from 'react'
import type { Task, WorkflowEvent } from '../../../../contract/index.ts'
import { markOfWork, nameOfOrigin, titleOf, workflowTitle } from '../../../../contract/naming.ts'
import { useRequest } from '../../../shared/index.ts'
import { Announcements, announce } from '../../../shared/spoken/Announcements.tsx'
import { shortTitle } from '../../lib/wording.ts'
import { useWork } from './work.ts'

/** Announces to screen readers what is finished and what waits for the user. */
export function News() {
  useEffect(followRuns, [])
  useEndsOfTasks()
  useOtherApprovals()
  return <Announcements />
}

/** Steps that begin to wait within this time are announced together. One event can start hundreds of runs. */
const RUSH_MS = 500
/**
 * Three waiting steps are announced one by one; four become “4 steps wait for you in Approvals.”
 */
const MOST = 3

function followRuns(): () => void {
  let steps: string[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  const tellSteps = () => {
    const waiting = steps
    // Both are reset for the next rush. If `timer` stayed set, `??=` would never start another
    // one, and later steps would go untold.
    steps = []
    timer = undefined
    if (waiting.length > MOST) announce(`${waiting.length} steps wait for you in Approvals.`)
    else for (const each of waiting) announce(each)
  }
  const stop = window.tavik.workflows.onEvent(event => {
    if (event.type === 'pendingApproval' || event.type === 'pendingDecision') {
      steps.push(whatWaits(event))
      // Only the first step of a rush starts the timer, and later ones don't extend it. Steps at
      // 0, 200 and 400 ms are told at about 500 ms; one at 600 ms begins the next rush.
      timer ??= setTimeout(tellSteps, RUSH_MS)
    } else if (event.type === 'runCompleted' || event.type === 'runFailed') announce(() => endOf(event))
  })
  return () => {
    clearTimeout(timer)
    stop()
  }
}

type Waiting = Extract<WorkflowEvent, { type: 'pendingApproval' | 'pendingDecision' }>

function whatWaits(event: Waiting): string {
  const { agentName, workflowName, origin } = event
  const where = `${[`workflow “${workflowName}”`, nameOfOrigin(origin)].filter(Boolean).join(', ')}.`
  return event.type === 'pendingApproval'
    ? `A step waits for you in Approvals: ${agentName}, ${where}`
    : `A decision waits for you in Approvals: ${agentName} has chosen “${event.agentBranch}”, ${where}`
}

async function endOf(event: Extract<WorkflowEvent, { type: 'runCompleted' | 'runFailed' }>): Promise<string> {
  const workflow = await window.tavik.workflows.get(event.workflowId)
  if (!workflow) return ''
  const name = `${workflow.study ? 'Study' : 'Workflow'} “${workflowTitle(workflow)}”`
  if (event.type === 'runCompleted') {
    const told = event.unreached ? `${name} is done in part. ${event.unreached}` : `${name} is done.`
    return event.mark ? `${told} ${event.mark}.` : told
  }
  return event.reason === 'cancelled' ? `${name} was cancelled.` : `${name} has failed. ${event.error}`
}

/** Announces the ends of tasks. Those of a workflow are left out, since its end is announced as a whole. */
function useEndsOfTasks(): void {
  const { tasks } = useWork()
  const known = useRef<readonly string[]>([])
  useEffect(() => {
    const atWork = tasks.filter(({ status, workflowRunId }) => status === 'running' && !workflowRunId)
    const ids = atWork.map(({ id }) => id)
    // A task has ended once it is no longer among the running ones, whether its status has changed
    // or it has left the list. With `a` and `b` known and only `b` still running, `a` is gone.
    const gone = known.current.filter(id => !ids.includes(id))
    known.current = ids
    // Fetched by its id, since a task that has left the list can't be found in `tasks`.
    for (const id of gone) announce(async () => endOfTask(await window.tavik.tasks.get(id)))
  }, [tasks])
}

function endOfTask(task: Task | null): string {
  if (!task) return ''
  const what = `${task.agentName}, ${shortTitle(titleOf(task))}`
  if (task.status === 'done') return [`Done: ${what}`, markOfWork(task)].filter(Boolean).join('. ')
  // A status other than done or error gives an empty text, as does a task that isn't found.
  return task.status === 'error' ? `Failed: ${what}. ${task.error ?? ''}` : ''
}

/** Announces new approvals. Steps of workflows are left out, since they are announced separately. */
function useOtherApprovals(): void {
  const { value, again } = useRequest(() => window.tavik.approvals.list(true))
  // Null until the first list arrives. What waits by then is remembered but not announced; an
  // empty set would make all of it look new.
  const known = useRef<ReadonlySet<string>>(null)
  useEffect(() => window.tavik.approvals.onChanged(again), [again])
  useEffect(() => {
    if (!value) return
    const others = value.filter(({ entity_table: table }) => table !== 'tasks')
    const fresh = known.current ? others.filter(({ id }) => !known.current?.has(id)) : []
    known.current = new Set(others.map(({ id }) => id))
    for (const { summary } of fresh) announce(`Waits for you in Approvals: ${summary}`)
  }, [value])
}
