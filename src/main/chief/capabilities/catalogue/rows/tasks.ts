// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { TaskStatus } from '../../../../../contract/index.ts'
import type { CapabilityDescriptor, DescriptorParam } from '../types.ts'
import { choice, fill, fillIfGiven, leaveToUser, OUTPUT_TYPES, optional, param, press } from './parts.ts'

/**
 * Sets no limit on the task's status, so reading a task and revealing its artifact accept one in
 * any state. The rows that depend on the state narrow it through among.
 */
const task = param('task', 'taskRef', 'the task, by its id or a part of its text')
/**
 * Copies the base parameter and adds the allowed statuses, leaving the shared object untouched.
 * The name stays task, so ${task} in the control ids still matches. For example, among('running')
 * gives the same name, kind and wording plus among: ['running']. A misspelt status fails the type
 * check, since the arguments are typed as TaskStatus.
 */
const among = (...states: readonly TaskStatus[]): DescriptorParam => ({ ...task, among: states })
/**
 * Restoring and purging share this, as both act on a task that is already soft-deleted. It is the
 * counterpart of the list in task.softDelete, which names nine statuses and leaves out 'deleted'.
 */
const deleted = among('deleted')

/**
 * The filter comes second because it belongs to the telemetry view. Both rows that spread this
 * need it ahead of their own step: the restore and purge controls belong to tasks that the filter
 * reveals.
 */
const toDeletedTasks = [
  press('app.play-click-3.telemetry', 'telemetry'),
  press('app.play-click.deleted', 'deleted-filter', 'reveals soft-deleted tasks'),
]

/**
 * Rows that spread this must declare a parameter named task, narrowed or not, because the second
 * id contains ${task}. The controls whose ids begin with taskDetail come after it, since they act
 * on the task whose detail is open.
 */
const toTaskDetail = [
  press('app.play-click-3.telemetry', 'telemetry'),
  press('app.detail-task.${task}', 'detail'),
]

/**
 * In task.dispatch the agent and the output type are set before the request, and the press that
 * starts the run comes last, so the run begins with all choices in place. The optional parameters
 * are paired with fillIfGiven, the required request with fill. Flagging takes only a task that is
 * done, cancelling only one that is running. Deleting and purging end in leaveToUser, while
 * restoring is pressed directly. The statuses in task.softDelete are written out by hand: a status
 * added to TaskStatus isn't accepted there until it is listed too.
 */
export const TASK_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'task.dispatch',
    title: 'Dispatch a task / generate media',
    description:
      "Opens the telemetry view and sends a request to the agents through the dispatch bar: work for an agent, an image, audio or video, or an action on a connected platform. Without an agent the request is routed automatically. The run is started, not complete: report it as started. For audio, the request is nothing but the words to be heard. Operating another desktop application on the user's screen is computer_use_task, not this.",
    gate: 'none',
    effect: 'starts',
    params: [
      param('request', 'string', 'what is to be done, complete in itself'),
      optional(choice('outputType', OUTPUT_TYPES, 'what is to be made; left out for a normal task')),
      optional(param('agent', 'agentRef', 'the agent that is to do it, by name or id')),
    ],
    steps: [
      press('app.play-click-3.telemetry', 'dispatch-visible'),
      fillIfGiven('app.dispatch-agent', 'agent'),
      fillIfGiven('app.output-type', 'outputType'),
      fill('app.dispatch-a-task-to-your-agents-shi', 'request', 'request-entered'),
      press(
        'app.play-click-2',
        'started',
        'starts an asynchronous run (agent / media / platform); not complete this turn',
      ),
    ],
  },
  {
    id: 'telemetry.view',
    title: 'View tasks',
    description: 'Opens the telemetry view and reads the list of tasks with their status.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.play-click-3.telemetry', 'telemetry')],
  },
  {
    id: 'task.read',
    title: 'Read a task',
    description: "Opens the task's detail in the telemetry view and reads its state and output.",
    gate: 'none',
    read: true,
    params: [task],
    steps: [press('app.play-click-3.telemetry'), press('app.detail-task.${task}', 'task-detail')],
  },
  {
    id: 'task.flag',
    title: 'Flag a task',
    description:
      "Opens the task's detail in the telemetry view and flags its result as incorrect, which counts against the agent's trust.",
    gate: 'none',
    params: [among('done'), optional(param('reason', 'string', 'what is wrong with the result'))],
    steps: [
      ...toTaskDetail,
      press('taskDetail.flag', 'flag-ui'),
      fillIfGiven('taskDetail.reason-optional', 'reason'),
      press('taskDetail.submit', 'flagged'),
    ],
  },
  {
    id: 'task.cancel',
    title: 'Cancel a running task',
    description: "Opens the running task's detail in the telemetry view and aborts the task.",
    gate: 'none',
    effect: 'stops',
    params: [among('running')],
    steps: [...toTaskDetail, press('taskDetail.abort-task', 'aborted')],
  },
  {
    id: 'task.openInFinder',
    title: 'Reveal a task’s artifact in Finder',
    description:
      "Opens the task's detail in the telemetry view and shows the file that the task made in the system's file manager. Only for a task that made a video.",
    gate: 'none',
    effect: 'shows',
    params: [task],
    steps: [...toTaskDetail, press('taskDetail.open-in-finder', 'revealed')],
  },
  {
    id: 'task.softDelete',
    title: 'Delete a task',
    description:
      "Opens the telemetry view and stops at the task's delete button; the user confirms by pressing it. A deleted task can be restored.",
    gate: 'destructive',
    params: [
      among(
        'pending',
        'running',
        'done',
        'error',
        'cancelled',
        'draft',
        'paused_approval',
        'paused_decision',
        'waiting_join',
      ),
    ],
    steps: [
      press('app.play-click-3.telemetry', 'telemetry'),
      leaveToUser('app.del.${task}', 'destructive — soft-deletes the task; you confirm'),
    ],
  },
  {
    id: 'task.restore',
    title: 'Restore a deleted task',
    description: 'Opens the deleted tasks in the telemetry view and restores the task.',
    gate: 'none',
    params: [deleted],
    steps: [...toDeletedTasks, press('app.restore.${task}', 'restored')],
  },
  {
    id: 'task.purge',
    title: 'Purge a deleted task',
    description:
      "Opens the deleted tasks in the telemetry view and stops at the task's purge button; the user confirms by pressing it. The record is then gone for good.",
    gate: 'destructive',
    params: [deleted],
    steps: [
      ...toDeletedTasks,
      leaveToUser('app.purge.${task}', 'destructive — permanently deletes the task record; you confirm'),
    ],
  },
]
