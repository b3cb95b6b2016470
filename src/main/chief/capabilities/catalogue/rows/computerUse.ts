// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor, CapabilityPlatform } from '../types.ts'
import { fill, leaveToUser, param, press, waiting } from './parts.ts'

/**
 * Describes how a computer-use task is approved, stopped, steered and resumed through the controls
 * on its card. Approval ends in a handoff, so `effectOfCapability` makes it `shows`; the other
 * three end in a press and state `stops` or `starts`, as they would otherwise count as `changes`.
 * Steering has to fill in the instruction before it presses the button.
 */
const platforms: readonly CapabilityPlatform[] = ['darwin', 'win32']

/** Capabilities for the card of a task on the screen, which is already in the conversation. */
export const COMPUTER_USE_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'cu.approveStart',
    title: 'Approve & start a computer-use task',
    description:
      'Leads the user to the button that approves and starts the computer-use task on the card in the conversation. Only they can press it; the task is then running, not complete.',
    gate: 'none',
    platforms,
    params: [
      waiting('task', 'screenTaskRef', 'the proposed task, by its goal or id; empty if only one waits'),
    ],
    steps: [leaveToUser('cuTask.approve-start.${task}', 'what the task may do is yours to approve')],
  },
  {
    id: 'cu.stop',
    title: 'Stop the computer-use task',
    description: 'Stops the running computer-use task on its card in the conversation.',
    gate: 'none',
    effect: 'stops',
    platforms,
    params: [],
    steps: [press('cuTask.stop', 'stopped')],
  },
  {
    id: 'cu.steer',
    title: 'Steer the computer-use task',
    description:
      'Gives a paused computer-use task a new instruction on its card in the conversation; the task then goes on with it.',
    gate: 'none',
    effect: 'starts',
    platforms,
    params: [param('instruction', 'string', 'what the task is to do instead')],
    steps: [
      fill('cuTask.tell-kaelo-what-to-do-instead', 'instruction', 'instruction'),
      press('cuTask.steer', 'steered'),
    ],
  },
  {
    id: 'cu.resume',
    title: 'Resume the computer-use task',
    description: 'Lets a paused computer-use task go on as it is, on its card in the conversation.',
    gate: 'none',
    effect: 'starts',
    platforms,
    params: [],
    steps: [press('cuTask.resume-as-is', 'resumed')],
  },
]
