/*
 * Runs a one-step workflow against test storage and simulates two restarts, checking through a
 * replaced notification function which titles the user gets and that none comes twice.
 */
import '../../../frame/storage/testing.ts'

import { expect, test, vi } from 'vitest'
import { DEFAULT_WS_ID as workspaceId } from '../../../frame/storage/index.ts'
import { createAgent } from '../../../records/agents/index.ts'
import { getWorkflowRunTasks, updateTask } from '../../../records/tasks/index.ts'
import { addWorkflowStep } from '../store/steps.ts'
import { createWorkflow } from '../store/workflows.ts'
import { liveRuns } from './live.ts'
import { rehydrateActiveRuns, triggerWorkflow } from './run.ts'

/**
 * Vitest moves vi.mock above the imports, so the function its factory uses has to be hoisted too.
 */
const notify = vi.hoisted(() => vi.fn())
vi.mock(import('../../../frame/notifications/index.ts'), async original => ({
  ...(await original()),
  notifyWithoutWindow: notify,
}))

test('a step that waits is told of once, also over a restart, and so is a run that this has ended', async () => {
  const { id: agentId } = createAgent({ workspaceId, name: 'Mira', icon: '', color: '' })
  const { id: workflowId } = createWorkflow({ name: 'Letters' })
  addWorkflowStep({ workflowId, agentId, stepOrder: 1, instructionTemplate: 'Write', outputType: 'Text' })
  const titles = () => notify.mock.calls.map(([{ title }]) => title)
  const started = triggerWorkflow(workflowId, 'manual')
  const restart = () => {
    // Forgets the runs held in memory, so that rehydrating has only the stored runs and tasks to
    // go by.
    liveRuns.clear()
    rehydrateActiveRuns()
  }
  await vi.waitFor(() => expect(titles()).toEqual(['Workflow paused — Mira needs approval']))
  restart()
  // Calls add up over restarts: a second notice for the same waiting task would make this 2.
  expect(titles()).toHaveLength(1)
  const [task] = getWorkflowRunTasks(started.ok ? started.runId : '')
  // Stored as running, the step looks interrupted in the middle of its work, no longer waiting for
  // an answer.
  updateTask(task?.id ?? '', { status: 'running' })
  restart()
  expect(titles().slice(1)).toEqual(['Workflow run failed'])
})
