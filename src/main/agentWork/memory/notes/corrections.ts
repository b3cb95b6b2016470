import type { Task } from '../../../../contract/index.ts'
import { requestOf } from '../../../../contract/tasks.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { getMemoryManagerConfig } from '../../../frame/settings/index.ts'
import { oneLine } from '../../../frame/storage/index.ts'
import { firstPart } from '../../../frame/text/index.ts'
import { appendToAgentFile } from '../../../records/agents/index.ts'
import { getTask, ownWordsIn, updateTask } from '../../../records/tasks/index.ts'
import { recordTaskOutcome } from '../../../records/trust/index.ts'
import { resolveScopeForProject } from './folders.ts'
import { findVaultNoteForTask, markVaultNoteSuperseded, writeCorrectionNote } from './vault.ts'

interface Flag {
  readonly taskId: string
  readonly agentId: string
  readonly reason?: string | null
}

interface Revision {
  readonly taskId: string
  readonly agentName: string
  readonly taskText: string
  readonly revision: string
  readonly projectId?: string | null
}

/** Notes that the user rejects a result. That counts for the agent's trust, for what it learns, and for the memory. */
export function flagTaskIncorrect({ taskId, agentId, reason: given }: Flag): void {
  const task = getTask(taskId)
  if (!task) throw new ExplainedError('Task not found')
  const reason = given || null
  const taskText = requestOf(task)
  recordTaskOutcome(agentId, 'rejected', 'quality', { taskId, taskText, note: reason ?? undefined })
  updateTask(taskId, { flagged: true, flagReason: reason })
  addToLearning(agentId, taskText, reason)
  correctTaskNote(task, reason)
}

/** Marks the note of a task's result as no longer true, and writes a new one that says why. */
export function correctTaskNote(task: Task, reason: string | null): void {
  const { id: taskId, agentName, projectId } = task
  const scope = resolveScopeForProject(projectId)
  const originalFilePath = findVaultNoteForTask(taskId, scope) ?? findVaultNoteForTask(taskId)
  if (originalFilePath) markVaultNoteSuperseded(originalFilePath)
  writeCorrectionNote({
    originalFilePath,
    taskId,
    agentName,
    taskText: requestOf(task),
    reason,
    outcomeType: 'quality_rejection',
    managerName: managerName(),
    scope,
  })
}

/** Notes that the user wants a result done differently. Answers the note's path. */
export function writeRevisionNote({ revision, projectId, ...task }: Revision): string {
  return writeCorrectionNote({
    ...task,
    originalFilePath: null,
    reason: revision,
    outcomeType: 'revision',
    managerName: managerName(),
    scope: resolveScopeForProject(projectId),
  })
}

/** Notes a mistake in the agent's Learn.md. If the agent has no files, the task is flagged all the same. */
function addToLearning(agentId: string, taskText: string, reason: string | null): void {
  const entry = [
    '---',
    `Date: ${new Date().toISOString()}`,
    `Task: "${oneLine(firstPart(ownWordsIn(taskText), 200))}"`,
    'Flagged: quality',
    `Reason: ${oneLine(reason ?? '(no reason given)')}`,
    'Resolution: (pending)',
  ]
  try {
    appendToAgentFile(agentId, 'Learn.md', entry.join('\n'))
  } catch (error) {
    console.warn(`[Memory] Learn.md of agent ${agentId} lacks a flagged task:`, error)
  }
}

const managerName = () => getMemoryManagerConfig().agentName || 'System'
