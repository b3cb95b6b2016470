import { randomUUID } from 'node:crypto'
import type { ControlStep, ControlTask } from '../../../contract/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { json, table, value } from '../../frame/storage/index.ts'
import { endWithEscape } from './escape.ts'

type Status = ControlTask['status']

const tasks = table<ControlTask>('control_tasks', {
  id: value(),
  workspaceId: value(),
  agentId: value(),
  status: value(),
  plan: value(),
  steps: json('steps', []),
  currentStep: value(),
  error: value(),
  createdAt: value(),
  updatedAt: value(),
})

const HALTED = 'Halted by user (Escape)'

const now = () => new Date().toISOString()

export const createControlTask = (
  workspaceId: string,
  agentId: string,
  plan: string,
  steps: readonly ControlStep[] = [],
): ControlTask =>
  tasks.insert({
    id: randomUUID(),
    workspaceId,
    agentId,
    plan,
    steps,
    createdAt: now(),
    updatedAt: now(),
  })

export const getControlTask = (id: string): ControlTask | null => tasks.get(id)

export const listControlTasks = (workspaceId: string, limit = 20): ControlTask[] =>
  tasks.where({ workspaceId }, 'ORDER BY created_at DESC, rowid DESC LIMIT ?', [limit])

/** By task id: the function that ends the task's hold on Escape. */
const halts = new Map<string, () => void>()

/** Changes a task if it is in one of these states. */
function change(id: string, from: readonly Status[], patch: Partial<ControlTask>): ControlTask | null {
  const task = tasks.get(id)
  if (!task || !from.includes(task.status)) return task
  const changed = tasks.update(id, { ...patch, updatedAt: now() })
  if (changed?.status === 'running') {
    if (!halts.has(id))
      halts.set(
        id,
        endWithEscape(() => halt(id)),
      )
  } else {
    halts.get(id)?.()
    halts.delete(id)
  }
  return changed
}

function halt(id: string): void {
  abortControlTask(id, HALTED)
  broadcastToRenderer('control:taskHalted', { taskId: id, reason: HALTED })
}

export const startControlTask = (id: string, steps: readonly ControlStep[]): ControlTask | null =>
  change(id, ['planning'], { status: 'running', steps, currentStep: 0 })

/** Stores the result of a task's present step. The last step also ends the task. */
export function advanceControlTask(id: string, outcome: unknown): ControlTask | null {
  const task = tasks.get(id)
  if (task?.status !== 'running') return task
  const steps = task.steps.map((step, index) =>
    index === task.currentStep ? { ...step, outcome, completedAt: now() } : step,
  )
  const currentStep = task.currentStep + 1
  return change(id, ['running'], {
    steps,
    currentStep,
    status: currentStep >= steps.length ? 'done' : 'running',
  })
}

export const pauseControlTask = (id: string) => change(id, ['running'], { status: 'paused' })
export const resumeControlTask = (id: string) => change(id, ['paused'], { status: 'running' })
export const completeControlTask = (id: string) => change(id, ['running'], { status: 'done' })
export const abortControlTask = (id: string, reason: string | null = null) =>
  change(id, ['planning', 'running', 'paused'], { status: 'aborted', error: reason })
