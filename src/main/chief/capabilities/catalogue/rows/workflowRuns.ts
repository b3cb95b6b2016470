// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { command, param, press, waitingStep } from './parts.ts'
import { openWorkflow, showRunPanel, workflow } from './workflowSteps.ts'

/**
 * Approving and skipping share this, so neither can be aimed at a step that is paused for a
 * decision. The other rows build their own: cancelling admits both paused states, overriding only
 * 'paused_decision'. No name is passed here, while WAITING contains ${step}; the two fit only as
 * long as waitingStep calls its parameter step.
 */
const approval = waitingStep(
  ['paused_approval'],
  'the step that waits, by name, or by nothing but the user’s words for what it is about or whom that is from',
)

/** Each waiting step has a control, through which the user's answer is given. */
const WAITING = 'workflows.waiting.${step}'

/**
 * Each row opens the workflow, brings up its run panel and only then acts. The order can't be
 * changed: showRunPanel addresses the trigger node of the chosen workflow, and the controls for a
 * run are used with that panel showing. The four answers go through the same WAITING control and
 * differ only in the object sent: overriding with the branch "No" sends answer 'override' and
 * branch 'No'. Approving, skipping and overriding have the gate 'propose' because they are
 * recorded as the user's decision; running and cancelling have 'none'.
 */
export const WORKFLOW_RUN_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'workflow.runNow',
    title: 'Run a workflow now',
    description:
      'Opens the workflow and starts a run of it. The run is started, not complete. A run takes nothing along, such as for whom or about what it is: tell the user if they want that.',
    gate: 'none',
    effect: 'starts',
    params: [workflow],
    steps: [
      ...openWorkflow,
      ...showRunPanel,
      press('workflows.run-now', 'started', 'starts an async workflow run; not complete this turn'),
    ],
  },
  {
    id: 'workflow.approveStep',
    title: 'Approve a paused step',
    description:
      "Opens the workflow and approves the step of its run that waits for approval; the run then goes on. It is recorded as the user's decision, so it runs only once the user has approved it. Leave the step empty if only one waits. The same step can also be approved from the Approvals view.",
    gate: 'propose',
    params: [workflow, approval],
    steps: [...openWorkflow, ...showRunPanel, command(WAITING, { answer: 'approve' }, 'approved')],
  },
  {
    id: 'workflow.skipStep',
    title: 'Skip a paused step',
    description:
      "Opens the workflow and skips the step of its run that waits for approval; the run then goes on without it. It is recorded as the user's decision, so it runs only once the user has approved it. Leave the step empty if only one waits.",
    gate: 'propose',
    params: [workflow, approval],
    steps: [...openWorkflow, ...showRunPanel, command(WAITING, { answer: 'skip' }, 'skipped')],
  },
  {
    id: 'workflow.cancelRun',
    title: 'Cancel a workflow run',
    description:
      'Opens the workflow and cancels its run, which has to be waiting for the user. Leave the step empty if only one waits.',
    gate: 'none',
    effect: 'stops',
    params: [
      workflow,
      waitingStep(['paused_approval', 'paused_decision'], 'a step of the run that waits, by name'),
    ],
    steps: [...openWorkflow, ...showRunPanel, command(WAITING, { answer: 'cancel' }, 'cancelled')],
  },
  {
    id: 'workflow.overrideBranch',
    title: 'Override a branch decision',
    description:
      "Opens the workflow and sends its run, which waits at a decision, down another branch than its agent chose. It is recorded as the user's decision, so it runs only once the user has approved it. Leave the step empty if only one decision waits.",
    gate: 'propose',
    params: [
      workflow,
      waitingStep(['paused_decision'], 'the decision that waits, by name'),
      param('branch', 'string', 'the label of the branch to take'),
    ],
    steps: [
      ...openWorkflow,
      ...showRunPanel,
      command(WAITING, { answer: 'override', branch: '${branch}' }, 'overridden'),
    ],
  },
]
