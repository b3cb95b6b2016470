// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { command, fill, fillIfGiven, leaveToUser, optional, param, press } from './parts.ts'
import { openWorkflow, selectStep, stepId, workflow } from './workflowSteps.ts'

/**
 * Its kind admits the trigger as well as a step, which toStep doesn't: a connection can leave the
 * trigger but not lead to it. Connecting and disconnecting share it, and in both it fills
 * ${fromStep} in the id of the canvas node that receives the command, so the command is always
 * addressed to the start of the connection.
 */
const fromStep = param(
  'fromStep',
  'stepOrTriggerRef',
  'the step that the connection leaves, by name or id; from "Trigger", a step begins with each run',
)
/**
 * Needs a name of its own next to fromStep, because both ends occur in one command. This end isn't
 * part of the control id but goes into the command's argument, as connectTo or disconnectFrom.
 * Connecting "Draft" to "Send" therefore addresses the node of "Draft" and passes the reference of
 * "Send" in connectTo.
 */
const toStep = param('toStep', 'stepRef', 'the step that it leads to, by name or id')

/**
 * Every row opens the workflow first, as the nodes and fields belong to the one that is selected.
 * Rows that use a step's settings also need selectStep before them, since the settings show only
 * for a selected node. In workflow.connectSteps the connection is made first and the label typed
 * afterwards; the closing press carries optionalIfMissing: 'label', which ties it to that optional
 * parameter. Placeholders also stand inside command arguments: a move with x 200 and y 80 fills
 * '${x}' and '${y}' there. Rows with readsBack report the steps after the change, as connecting
 * can alter their order.
 */
export const WORKFLOW_CANVAS_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'workflow.addStep',
    title: 'Add a step',
    description:
      "Opens the workflow, adds an empty action step to its end and reads all steps. It follows the step with which runs end. If they can end with several, it isn't connected, and doesn't run until you connect it.",
    gate: 'none',
    effect: 'changes',
    readsBack: true,
    params: [workflow],
    steps: [...openWorkflow, press('workflows.action', 'added')],
  },
  {
    id: 'workflow.selectNode',
    title: 'Select a canvas node',
    description: "Opens the workflow and selects a step on its canvas, which shows the step's settings.",
    gate: 'none',
    effect: 'shows',
    params: [workflow, stepId],
    steps: [...openWorkflow, selectStep],
  },
  {
    id: 'workflow.connectSteps',
    title: 'Connect two steps on the canvas',
    description:
      'Opens the workflow, connects one step to another and reads all steps. A connection that leaves a decision step needs the label of its branch; any other has none. Steps follow each other in their order as long as nobody has connected them in another way, so that needs no connections. An action that is connected to an earlier step moves before it. A decision stays: first connect "Trigger", or the step before it, to the decision.',
    gate: 'none',
    effect: 'changes',
    readsBack: true,
    params: [
      workflow,
      fromStep,
      toStep,
      optional(param('label', 'string', 'the branch, such as "Yes"; only when the first step is a decision')),
    ],
    steps: [
      ...openWorkflow,
      command('canvas.node.${fromStep}', { connectTo: '${toStep}' }, 'connected'),
      fillIfGiven('workflows.e-g-yes-no-approve', 'label', 'label-typed'),
      { ...press('workflows.connect', 'labelled'), optionalIfMissing: 'label' },
    ],
  },
  {
    id: 'workflow.disconnectSteps',
    title: 'Disconnect two steps on the canvas',
    description:
      "Opens the workflow, removes the connection from one step to another and reads all steps. A step to which none leads any more doesn't run.",
    gate: 'none',
    effect: 'changes',
    readsBack: true,
    params: [workflow, fromStep, toStep],
    steps: [
      ...openWorkflow,
      command('canvas.node.${fromStep}', { disconnectFrom: '${toStep}' }, 'disconnected'),
    ],
  },
  {
    id: 'workflow.moveNode',
    title: 'Move a step node on the canvas',
    description: 'Opens the workflow and moves a step to another place on its canvas.',
    gate: 'none',
    params: [
      workflow,
      stepId,
      param('x', 'number', 'how far to the right'),
      param('y', 'number', 'how far down'),
    ],
    steps: [...openWorkflow, command('canvas.node.${stepId}', { move: { x: '${x}', y: '${y}' } }, 'moved')],
  },
  {
    id: 'workflow.updateStep',
    title: 'Edit an action step',
    description:
      'Opens the workflow, replaces the whole instruction of one of its action steps and saves the step. What stood there before is gone: to change a part, first take the whole from workflow.read, and give all that is to hold.',
    gate: 'none',
    params: [workflow, stepId, param('instruction', 'string', "what the step's agent is to do")],
    steps: [
      ...openWorkflow,
      selectStep,
      fill('workflows.what-should-this-agent-do', 'instruction', 'edited'),
      press('workflows.btn-4', 'saved'),
    ],
  },
  {
    id: 'workflow.deleteStep',
    title: 'Delete an action step',
    description:
      "Opens the workflow, selects one of its action steps and stops at the step's delete button; the user confirms by pressing it.",
    gate: 'none',
    params: [workflow, stepId],
    steps: [
      ...openWorkflow,
      selectStep,
      leaveToUser('workflows.delete', 'deletes the step and its connections; you confirm'),
    ],
  },
  {
    id: 'workflow.updateEdge',
    title: 'Edit a decision branch label',
    description:
      'Opens the workflow and the branches of one of its decision steps, and leaves them to the user, who changes the label and saves. Nothing is changed by this action itself.',
    gate: 'none',
    params: [workflow, stepId],
    steps: [
      ...openWorkflow,
      selectStep,
      leaveToUser('workflows.branch-label-e-g-yes', 'you change the label of the branch and save'),
    ],
  },
]
