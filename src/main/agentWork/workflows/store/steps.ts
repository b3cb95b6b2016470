import { randomUUID } from 'node:crypto'
import type { NewStepInput, StepPatch, WorkflowStep } from '../../../../contract/index.ts'
import { db, flag, json, table, value } from '../../../frame/storage/index.ts'

const steps = table<WorkflowStep>('workflow_steps', {
  id: value(),
  workflowId: value(),
  name: value(),
  stepOrder: value(),
  agentId: value(),
  instructionTemplate: value(),
  outputType: value(),
  nodeType: value(),
  joinMode: value(),
  storeToMemory: flag(),
  comesFrom: value(),
  canvasX: value(),
  canvasY: value(),
  stepConfig: json(undefined, null),
  agentSuggested: flag(),
  capabilitySuggested: flag(),
})

export const addWorkflowStep = (input: NewStepInput): WorkflowStep =>
  steps.insert({ ...input, id: randomUUID() })

export const getWorkflowStep = (id: string): WorkflowStep | null => steps.get(id)

/** The steps of a workflow in their order. */
export const getWorkflowSteps = (workflowId: string): WorkflowStep[] =>
  steps.where({ workflowId }, 'ORDER BY step_order, rowid')

/** The steps that can't be done, since their agent or their connection was deleted. */
export const listStepsInNeed = (workflowId: string): WorkflowStep[] =>
  steps.all(
    `WHERE workflow_id = ? AND (
       agent_id NOT IN (SELECT id FROM agents) OR
       (output_type = 'PlatformAction' AND
         json_extract(step_config, '$.platformCredentialId') <> '' AND
         json_extract(step_config, '$.platformCredentialId') NOT IN (SELECT id FROM platform_credentials)))
     ORDER BY step_order, rowid`,
    [workflowId],
  )

export const updateWorkflowStep = (id: string, patch: StepPatch): WorkflowStep | null =>
  steps.update(id, patch)

/** Deletes a step. Connections that led to it stay, and lead nowhere. */
export const deleteWorkflowStep = (id: string): boolean => steps.remove(id)

/** Numbers steps in the given order. Those that aren't listed keep their numbers. */
export function reorderWorkflowSteps(workflowId: string, orderedIds: readonly string[]): void {
  db.transaction(() => {
    orderedIds.forEach((id, index) => {
      db.run('UPDATE workflow_steps SET step_order = ? WHERE id = ? AND workflow_id = ?', [
        index + 1,
        id,
        workflowId,
      ])
    })
  })
}

export function clearDraftSteps(workflowId: string): void {
  db.run('DELETE FROM workflow_steps WHERE workflow_id = ?', [workflowId])
}
