// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { choice, fillIfGiven, leaveToUser, optional, param, press } from './parts.ts'
import { openWorkflow, selectTrigger, workflow } from './workflowSteps.ts'

/**
 * The trigger has to be selected before its type is chosen, and the type before the controls that
 * go with it. In workflow.schedule the mode precedes the weekday, which matters only for a weekly
 * schedule, and the last press applies the whole. With mode weekly, day Mon and time 17:30, the
 * steps press workflows.sched-mode.weekly, fill in Mon, then 17:30, and press workflows.btn. If
 * day or time is left out, the trigger settings keep what they show. Setting an external trigger
 * leaves the saving to the user, whereas clearing one presses its own button at the end.
 */
export const WORKFLOW_TRIGGER_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'workflow.schedule',
    title: 'Schedule a workflow',
    description:
      'Opens the workflow and schedules it daily or weekly. Without a time of day or a weekday it keeps those that its trigger settings show. It has one schedule, and that repeats: one run alone and several days of the week aren’t possible. It takes the place of any other trigger: of a workflow listed with external_event, first ask whether that may end.',
    gate: 'none',
    params: [
      workflow,
      choice('mode', ['daily', 'weekly'], 'how often it runs'),
      optional(param('time', 'time', 'the time of day in 24 hours, such as "9:30" or "17:30"')),
      optional(
        choice('day', ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'], 'the weekday, only if weekly'),
      ),
    ],
    steps: [
      ...openWorkflow,
      selectTrigger,
      press('workflows.trigger-type.scheduled', 'trigger-scheduled'),
      press('workflows.sched-mode.${mode}', 'mode-chosen'),
      fillIfGiven('workflows.dow', 'day', 'day-chosen'),
      fillIfGiven('workflows.time', 'time', 'time-filled'),
      press('workflows.btn', 'scheduled'),
    ],
  },
  {
    id: 'workflow.setExternalTrigger',
    title: 'Set an external-event trigger',
    description:
      "Opens the workflow's trigger settings at the external event and leaves them to the user, who chooses the account and what to watch, and saves. Nothing is saved by this action itself.",
    gate: 'none',
    params: [workflow],
    steps: [
      ...openWorkflow,
      selectTrigger,
      press('workflows.trigger-type.external_event', 'external-chosen'),
      leaveToUser('workflows.save', 'you choose the account and the event to watch, then save'),
    ],
  },
  {
    id: 'workflow.clearExternalTrigger',
    title: 'Clear an external trigger',
    description: 'Opens the workflow and makes it start by hand only; its external trigger is removed.',
    gate: 'none',
    params: [workflow],
    steps: [
      ...openWorkflow,
      selectTrigger,
      press('workflows.trigger-type.manual', 'manual-chosen'),
      press('workflows.btn-3', 'trigger-cleared'),
    ],
  },
  {
    id: 'workflow.pollNow',
    title: 'Check external triggers now',
    description:
      'Opens the workflow and checks at once whether an outside event is to start a workflow. It is otherwise checked about every two minutes.',
    gate: 'none',
    effect: 'starts',
    params: [workflow],
    steps: [
      ...openWorkflow,
      selectTrigger,
      press('workflows.trigger-type.external_event', 'external-config'),
      press('workflows.poll-now', 'polled'),
    ],
  },
]
