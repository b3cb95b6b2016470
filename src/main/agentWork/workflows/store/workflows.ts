import { randomUUID } from 'node:crypto'
import type {
  ConnectorTriggerConfig,
  NewWorkflowInput,
  Workflow,
  WorkflowPatch,
} from '../../../../contract/index.ts'
import { db, json, table, value } from '../../../frame/storage/index.ts'

const workflows = table<Workflow>('workflows', {
  id: value(),
  name: value(),
  description: value(),
  createdAt: value(),
  status: value(),
  triggerType: value(),
  scheduleCron: value(),
  nextRunAt: value(),
  connectorAccountId: value(),
  connectorConfig: json(undefined, null),
  generationBrief: value(),
  source: { read: stored => (stored || 'manual') as Workflow['source'], write: given => given },
  forkedFromWorkflowId: value(),
  study: json(undefined, null),
})

export const createWorkflow = (input: NewWorkflowInput): Workflow =>
  workflows.insert({ ...input, id: randomUUID(), createdAt: new Date().toISOString() })

export const getWorkflow = (id: string): Workflow | null => workflows.get(id)

/** All workflows that aren't archived, the newest first. Studies come after the user's own. */
export const listWorkflows = (): Workflow[] =>
  workflows.all("WHERE status <> 'archived' ORDER BY study IS NOT NULL, created_at DESC, rowid DESC")

export const updateWorkflow = (id: string, patch: WorkflowPatch): Workflow | null =>
  workflows.update(id, patch)

/** Deletes a workflow with its steps and runs. The tasks of its runs stay, since they have results. */
export const removeWorkflow = (id: string): boolean => workflows.remove(id)

export const deleteDraftWorkflow = (id: string): boolean =>
  db.run("DELETE FROM workflows WHERE id = ? AND status = 'draft'", [id]) > 0

/** The workflows that have to start now. */
export const listDueWorkflows = (now: string): Workflow[] =>
  workflows.where({ status: 'active', triggerType: 'scheduled' }, 'AND next_run_at <= ?', [now])

/** The workflows that need an agent or a connection, or that start another one. Lessons that no trigger starts have had their run. */
export const listWorkflowsNeeding = (id: string): Workflow[] =>
  workflows.all(
    `WHERE status <> 'archived' AND id <> ?1 AND (study IS NULL OR trigger_type <> 'manual') AND (
       (trigger_type = 'external_event' AND connector_account_id = ?1) OR
       id IN (SELECT workflow_id FROM workflow_steps WHERE agent_id = ?1 OR
         id IN (SELECT from_step_id FROM workflow_step_edges WHERE to_workflow_id = ?1) OR
         (output_type = 'PlatformAction' AND json_extract(step_config, '$.platformCredentialId') = ?1)))
     ORDER BY name`,
    [id],
  )

export const setExternalTrigger = (
  id: string,
  connectorAccountId: string,
  connectorConfig: ConnectorTriggerConfig,
): Workflow | null =>
  workflows.update(id, { triggerType: 'external_event', connectorAccountId, connectorConfig })

export const listExternalEventWorkflows = (): Workflow[] =>
  workflows.where({ status: 'active', triggerType: 'external_event' }, 'AND connector_account_id IS NOT NULL')
