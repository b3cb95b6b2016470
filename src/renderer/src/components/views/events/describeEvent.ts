import { type AppEvent, type AppEventType, eventTitle, isCancelledRun } from '../../../../../contract/app.ts'
import { RUN_CANCELLED } from '../../../../../contract/workflows.ts'
import type { WorkState } from '../../../../shared/icons.tsx'
import { shortTitle } from '../../../lib/wording.ts'

/** Only events that end something have a sign. What is still under way is shown elsewhere. */
const STATES: Partial<Record<AppEventType, WorkState>> = {
  TaskCompleted: 'done',
  TaskFailed: 'failed',
  TaskCancelled: 'cancelled',
  runCompleted: 'done',
  runIncomplete: 'waiting',
  runFailed: 'failed',
  workflowStopped: 'waiting',
}

export function describeEvent(event: AppEvent) {
  const { type, request } = event
  const { mark, ...payload } = event.payload
  // Ids are left out, since they mean nothing to people.
  const told = Object.entries(payload)
    .filter(([name, value]) => !name.endsWith('Id') && ['string', 'number'].includes(typeof value))
    .map(([, value]) => String(value).replace(RUN_CANCELLED, '').trim())
    .filter(Boolean)
  const { taskId } = payload
  return {
    title: [eventTitle(event), mark].filter(Boolean).join(' · '),
    state: isCancelledRun(event) ? ('cancelled' as const) : STATES[type],
    details: [request && shortTitle(request), ...told],
    taskId: typeof taskId === 'string' ? taskId : null,
  }
}
