/*
 * Describes five actions on a workflow's run as data: steps to take on screen, and whether the
 * user must approve first. The rows share one path: they take the same workflow parameter, open
 * that workflow, bring up its run panel, and end by pressing one control there. The second
 * argument of that press names the state reached.
 */
import type { CapabilityDescriptor } from '../types.ts'
import { fill, param, press } from './parts.ts'
import { openWorkflow, showRunPanel, workflow } from './workflowSteps.ts'

/**
 * Order matters within steps: the run controls come after the shared steps that open the workflow
 * and its panel, and an override fills in the branch before it presses. Rows with gate 'propose'
 * go to the user in any case. Gate 'none' doesn't rule out a question: whyAsk looks at just those
 * rows and may still ask, for instance when the context says mustAsk.
 */
export const WORKFLOW_RUN_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'workflow.runNow',
    title: 'Run a workflow now',
    description: 'Opens the workflow and starts a run of it. The run is started, not complete.',
    gate: 'none',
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
      "Opens the workflow and approves the step of its run that waits for approval; the run then goes on. It is recorded as the user's decision, so it runs only once the user has approved it. The same step can also be approved from the Approvals view.",
    gate: 'propose',
    params: [workflow],
    steps: [...openWorkflow, ...showRunPanel, press('workflows.run-approve', 'approved')],
  },
  {
    id: 'workflow.skipStep',
    title: 'Skip a paused step',
    description:
      "Opens the workflow and skips the step of its run that waits for approval; the run then goes on without it. It is recorded as the user's decision, so it runs only once the user has approved it.",
    gate: 'propose',
    params: [workflow],
    steps: [...openWorkflow, ...showRunPanel, press('workflows.run-skip', 'skipped')],
  },
  {
    id: 'workflow.cancelRun',
    title: 'Cancel a workflow run',
    description:
      'Opens the workflow and cancels its run, which has to be waiting for the approval of a step.',
    gate: 'none',
    params: [workflow],
    steps: [...openWorkflow, ...showRunPanel, press('workflows.run-cancel', 'cancelled')],
  },
  {
    id: 'workflow.overrideBranch',
    title: 'Override a branch decision',
    description:
      "Opens the workflow and sends its run, which waits at a decision, down another branch than its agent chose. It is recorded as the user's decision, so it runs only once the user has approved it.",
    gate: 'propose',
    params: [workflow, param('branch', 'string', 'the label of the branch to take')],
    steps: [
      ...openWorkflow,
      ...showRunPanel,
      fill('workflows.override-branch-2', 'branch', 'branch-typed'),
      press('workflows.override', 'overridden'),
    ],
  },
]
