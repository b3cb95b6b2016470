import type { OkResult, WorkspaceRegistryEntry } from '../../../contract/index.ts'
import { holdsProgram, isInProgram } from '../../frame/storage/index.ts'
import { restartApp } from '../../frame/updates/index.ts'
import { awaitRestart, expectAlone, mayEnd } from '../../frame/work/index.ts'
import { type ActiveTaskInfo, getActiveTaskInfo, isTaskActive } from '../../screens/screenTasks/index.ts'
import { writePointer } from './current.ts'
import { isFolder, looksLikeWorkspace } from './folders.ts'
import { findById, touchLastOpened } from './registry.ts'

const STAYED = 'You stayed in this workspace, since work is under way. Switch once it has ended.'

/**
 * Switches to another workspace. The application has to start again for that, since a process keeps its root for life.
 */
export async function switchWorkspace(id: string): Promise<OkResult<{ relaunching: true }>> {
  if (isTaskActive()) {
    const error = refusalDuring(getActiveTaskInfo())
    console.warn(`[Workspace] switch REFUSED — ${error}`)
    return { ok: false, error }
  }
  const entry = findById(id)
  if (!entry) return { ok: false, error: 'Workspace not in registry' }
  if (holdsProgram(entry.root) || isInProgram(entry.root)) return { ok: false, error: entangled(entry) }
  if (!isFolder(entry.root)) return { ok: false, error: `Workspace root missing on disk: ${entry.root}` }
  // Only a new workspace has no database yet. An old one without it would open empty, as if all work were lost.
  if (entry.last_opened_at && !looksLikeWorkspace(entry.root)) return { ok: false, error: emptied(entry) }
  expectAlone()
  if (!(await mayEnd('workspace'))) return { ok: false, error: STAYED }
  writePointer(entry.root)
  touchLastOpened(id)
  console.log(`[Workspace] switching to '${entry.name}' (${entry.root}) — relaunching`)
  awaitRestart('The other workspace')
  restartApp()
  return { ok: true, relaunching: true }
}

const entangled = ({ name, root }: WorkspaceRegistryEntry) =>
  `“${name}” and DuvevOV’s own program lie in one another, so one could be deleted with the other. Close DuvevOV, move the program to a folder away from ${root}, and start it there.`

const emptied = ({ name, root }: WorkspaceRegistryEntry) =>
  `“${name}” has lost its files, or only some of them were deleted: ${root}. Put them back, or remove it from the registry.`

function refusalDuring(task: ActiveTaskInfo | null): string {
  const details = task
    ? ` (task ${task.taskId.slice(0, 8)}: "${task.goal.slice(0, 80)}" targeting ${task.targetApp})`
    : ''
  return `A computer-use task is running${details}. Stop it before switching workspaces.`
}
