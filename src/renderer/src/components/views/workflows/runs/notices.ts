import { useEffect } from 'react'
import type { NotificationTarget } from '../../../../../../contract/index.ts'
import { CONNECTION_CLOSED, NOTICES_PREF, noticeOf } from '../../../../../../contract/notices.ts'
import { getControl } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'
import { useWork, WAITING } from '../../../work/work.ts'

const areOn = createValue(false)
export const useNoticesOn = areOn.useValue

/** The workflow that a notification leads to. The workflows view opens it, and then clears this. */
export const wantedWorkflow = createValue<string | null>(null)

/** The connections that workflows can no longer watch, and about which the user has been told. */
const closed = new Set<string>()

/**
 * Notifies the user when runs wait, have failed or can't start any more, whichever view is open. Where there is no main
 * window, the main process does.
 */
export function useRunNotices(): void {
  useEffect(() => {
    const { app, platforms, prefs, workflows } = window.tavik
    prefs.get(NOTICES_PREF).then(stored => areOn.set(stored === '1'), ignored)
    const stopTelling = workflows.onEvent(event => {
      const notice = areOn.get() && noticeOf(event)
      if (notice) app.sendNotification(notice).catch(ignored)
    })
    const stopWarning = platforms.onValidityChanged(change => {
      if (change.isValid) closed.delete(change.credId)
      else if (areOn.get() && !closed.has(change.credId)) {
        closed.add(change.credId)
        app.sendNotification({ title: CONNECTION_CLOSED, body: change.error }).catch(ignored)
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

export async function switchNotices(on: boolean): Promise<void> {
  areOn.set(on)
  await window.tavik.prefs.set(NOTICES_PREF, on ? '1' : '0')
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
