import type { CapabilityDescriptor } from '../types.ts'
import { AGENT_ROWS } from './agents.ts'
import { COMPUTER_USE_ROWS } from './computerUse.ts'
import { CONNECTION_ROWS } from './connections.ts'
import { CONVERSATION_ROWS } from './conversations.ts'
import { EDUCATION_ROWS } from './education.ts'
import { MEMORY_ROWS } from './memory.ts'
import { PROJECT_ROWS } from './projects.ts'
import { SETTINGS_ROWS } from './settings.ts'
import { SKILL_ROWS } from './skills.ts'
import { TASK_ROWS } from './tasks.ts'
import { VIEW_ROWS } from './views.ts'
import { WORKFLOW_CANVAS_ROWS } from './workflowCanvas.ts'
import { WORKFLOW_RUN_ROWS } from './workflowRuns.ts'
import { WORKFLOW_ROWS } from './workflows.ts'
import { WORKFLOW_TRIGGER_ROWS } from './workflowTriggers.ts'
import { WORKSPACE_ROWS } from './workspaces.ts'

/** Capabilities that the chief carries out on the interface, step by step, while the user watches. */
export const FLOW_ROWS: readonly CapabilityDescriptor[] = [
  ...AGENT_ROWS,
  ...PROJECT_ROWS,
  ...TASK_ROWS,
  ...EDUCATION_ROWS,
  ...SKILL_ROWS,
  ...COMPUTER_USE_ROWS,
  ...WORKFLOW_ROWS,
  ...WORKFLOW_RUN_ROWS,
  ...WORKFLOW_TRIGGER_ROWS,
  ...WORKFLOW_CANVAS_ROWS,
  ...CONNECTION_ROWS,
  ...WORKSPACE_ROWS,
  ...SETTINGS_ROWS,
  ...CONVERSATION_ROWS,
  ...MEMORY_ROWS,
  ...VIEW_ROWS,
]
