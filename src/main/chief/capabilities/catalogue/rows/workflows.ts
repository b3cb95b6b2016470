/*
 * Describes, as plain data, what can be done with a workflow as a whole: finding and reading it,
 * creating or generating one, renaming, activating and removing it. A row joins the parameters
 * that a call supplies to an ordered list of presses and fills, and a parameter reaches a step
 * through its name, either as a placeholder in a control id or as the field's source. Rows that
 * act on an existing workflow take the shared workflow parameter and, except for the one that
 * reads it, begin with the shared openWorkflow steps, which select it before its buttons are used.
 */
import type { CapabilityDescriptor } from '../types.ts'
import { fill, leaveToUser, param, press } from './parts.ts'
import { openWorkflow, workflow } from './workflowSteps.ts'

/**
 * workflow.select uses the openWorkflow array itself, while the others spread it into arrays of
 * their own; changing its contents in place would therefore change that row too. Generating has to
 * open the generator before the description is filled in, and its last press only begins the work,
 * hence 'starts'. Renaming likewise opens the field, fills it and then saves. Discarding a draft
 * and deleting a workflow both stop at leaveToUser, but only deleting has the gate 'destructive':
 * the gate and the handover to the user are set separately.
 */
export const WORKFLOW_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'workflow.view',
    title: 'View workflows',
    description: 'Opens the workflows view and reads the list of workflows.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.play-click-3.workflows', 'workflows')],
  },
  {
    id: 'workflow.read',
    title: 'Read a workflow',
    description:
      'Opens the workflow in the workflows view and reads its steps, with their whole instructions, and its runs.',
    gate: 'none',
    read: true,
    params: [workflow],
    // biome-ignore lint/suspicious/noTemplateCurlyInString: a call fills the placeholder in
    steps: [press('app.play-click-3.workflows'), press('workflows.selected.${workflow}', 'workflow')],
  },
  {
    id: 'workflow.select',
    title: 'Select a workflow',
    description: 'Opens the workflow in the workflows view, so that the user sees it.',
    gate: 'none',
    effect: 'shows',
    params: [workflow],
    steps: openWorkflow,
  },
  {
    id: 'workflow.createBlank',
    title: 'Start a new workflow',
    description:
      'Opens the form for a new workflow in the workflows view; the user names it there. No workflow exists until then.',
    gate: 'none',
    effect: 'shows',
    params: [],
    steps: [press('app.play-click-3.workflows', 'workflows'), press('workflows.toggle-creating', 'creating')],
  },
  {
    id: 'workflow.generate',
    title: 'Generate a workflow from a description',
    description:
      'Opens the workflow generator, enters the description and starts it. Generation is started, not complete: the generator then shows its questions or its plan, which the user reviews before the workflow is built.',
    gate: 'none',
    effect: 'starts',
    params: [param('description', 'string', 'what the workflow is to do, complete in itself')],
    steps: [
      press('app.play-click-3.workflows', 'workflows'),
      press('workflows.generate-a-workflow-from-descripti', 'generator-open'),
      fill('workflows.gen-description', 'description', 'described'),
      press('workflows.generate', 'generating', 'starts async workflow generation'),
    ],
  },
  {
    id: 'workflow.update',
    title: 'Rename a workflow',
    description: 'Opens the workflow and gives it a new name.',
    gate: 'none',
    params: [workflow, param('name', 'string', 'the new name')],
    steps: [
      ...openWorkflow,
      press('workflows.click-to-rename', 'rename-open'),
      fill('workflows.rename-value', 'name', 'name-typed'),
      press('workflows.rename-save', 'renamed'),
    ],
  },
  {
    id: 'workflow.activate',
    title: 'Promote a draft workflow to active',
    description:
      'Opens the draft workflow and saves it as active. Refused while a suggested agent or platform action in it is unconfirmed.',
    gate: 'none',
    params: [workflow],
    steps: [...openWorkflow, press('workflows.save-workflow', 'activated')],
  },
  {
    id: 'workflow.discardDraft',
    title: 'Discard the workflow draft',
    description:
      'Opens the draft workflow and stops at its discard button; the user confirms by pressing it.',
    gate: 'none',
    params: [workflow],
    steps: [...openWorkflow, leaveToUser('workflows.discard', 'discards the draft; you confirm')],
  },
  {
    id: 'workflow.delete',
    title: 'Delete a workflow',
    description: 'Opens the workflow and stops at its delete button; the user confirms by pressing it.',
    gate: 'destructive',
    params: [workflow],
    steps: [
      ...openWorkflow,
      leaveToUser('workflows.delete-3', 'destructive — deletes the workflow; you confirm'),
    ],
  },
]
