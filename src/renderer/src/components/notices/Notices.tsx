/*
 * Collects the notifications that are reported as failed and shows the one that came last.
 * Dismissing or opening it takes it off the end of the list, so the one before it appears, until
 * the list is empty and nothing is drawn.
 */
import { useEffect, useState } from 'react'
import type { NotificationRequest } from '../../../../contract/index.ts'
import { RegButton } from '../../../shared/index.ts'
import { openWanted } from '../views/workflows/runs/notices.ts'
import styles from './Notices.module.css'

/** Shows notifications that the system couldn't show: the newest first, and then the one before. */
export function Notices() {
  const [waiting, setWaiting] = useState<readonly NotificationRequest[]>([])
  // The effect runs once, so it has to add to the list through the updater; `waiting` would stay
  // the empty first list here.
  useEffect(() => window.tavik.app.onNotifFailed(notice => setWaiting(others => [...others, notice])), [])
  const notice = waiting.at(-1)
  if (!notice) return null
  const dismiss = () => setWaiting(waiting.slice(0, -1))
  return (
    <aside className={styles.notice} role="status" aria-label="Notification">
      <p className={styles.text}>
        <strong>{notice.title}</strong> {notice.body}
      </p>
      {notice.workflowId && (
        <RegButton
          regId="app.notice.open"
          surface="app"
          className="button"
          onClick={() => {
            openWanted(notice)
            dismiss()
          }}
        >
          Open
        </RegButton>
      )}
      <RegButton regId="app.notice.dismiss" surface="app" className="button" onClick={dismiss}>
        {waiting.length > 1 ? `Next (${waiting.length - 1})` : 'Dismiss'}
      </RegButton>
    </aside>
  )
}
