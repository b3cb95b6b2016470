import { useEffect } from 'react'
import type {
  NotificationRequest,
  NotificationTarget,
  WorkflowEvent,
} from '../../../../../../contract/index.ts'
import { getControl } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'
import { useWork, WAITING } from '../../../work/work.ts'

const PREFERENCE = 'workflowNotificationsEnabled'

const areOn = createValue(false)
export const useNoticesOn = areOn.useValue

/** The workflow that a notification leads to. The workflows view opens it, and then clears this. */
export const wantedWorkflow = createValue<string | null>(null)

/** The connections that workflows can no longer watch, and about which the user has been told. */
const closed = new Set<string>()

/** Notifies the user when runs wait, have failed or can't start any more, whichever view is open. */
export function useRunNotices(): void {
  useEffect(() => {
    const { app, platforms, prefs, workflows } = window.tavik
    prefs.get(PREFERENCE).then(stored => areOn.set(stored === '1'), ignored)
    const stopTelling = workflows.onEvent(event => {
      const notice = areOn.get() && noticeOf(event)
      if (notice) app.sendNotification(notice).catch(ignored)
    })
    const stopWarning = platforms.onValidityChanged(change => {
      if (change.isValid) closed.delete(change.credId)
      else if (areOn.get() && !closed.has(change.credId)) {
        closed.add(change.credId)
        const title = 'Workflows can’t watch a connection any more'
        app.sendNotification({ title, body: change.error }).catch(ignored)
      }
    })
    const stopOpening = app.onNotifClicked(openWanted)
    return () => {
      stopTelling()
      stopWarning()
      stopOpening()
    }
  }, [])
}

/** Opens the workflow of a notification, if it is about one. */
export function openWanted({ workflowId }: NotificationTarget): void {
  if (!workflowId) return
  wantedWorkflow.set(workflowId)
  void getControl('app.play-click-3.workflows')?.invoke()
}

function noticeOf(event: WorkflowEvent): NotificationRequest | undefined {
  const { type, workflowId, runId } = event
  if (type === 'runFailed') {
    if (event.reason === 'cancelled') return undefined
    const body = event.error.slice(0, 80) || 'A workflow step encountered an error'
    return { title: 'Workflow run failed', body, workflowId, runId }
  }
  if (type !== 'pendingApproval' && type !== 'pendingDecision') return undefined
  const { agentName, workflowName, taskId } = event
  const who = agentName || 'Step'
  const title =
    type === 'pendingApproval'
      ? `Workflow paused — ${who} needs approval`
      : `Decision paused — ${who} chose "${event.agentBranch}"`
  return {
    title,
    body: workflowName ? `Workflow: ${workflowName}` : 'Tap to review',
    workflowId,
    runId,
    taskId,
  }
}

export async function switchNotices(on: boolean): Promise<void> {
  areOn.set(on)
  await window.tavik.prefs.set(PREFERENCE, on ? '1' : '0')
}

/** Keeps the number on the application's icon: that of the steps that wait for the user. */
export function IconBadge(): null {
  const { tasks } = useWork()
  const isOn = useNoticesOn()
  const count = isOn ? tasks.filter(({ status }) => WAITING.includes(status)).length : 0
  useEffect(() => void window.tavik.app.setBadgeCount(count).catch(ignored), [count])
  return null
}

/** Ignores errors of the badge and of notifications. The window shows the same. */
const ignored = (error: unknown) => console.warn('[Workflows]', error)
