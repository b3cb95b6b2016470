/*
 * Stands around its children and puts a full screen in their place as soon as a restore is known.
 * That can come by two ways: from the request at mounting, which finds a restore made before, or
 * from the event, which hands its news to `replace`.
 */
import { type ReactNode, useEffect } from 'react'
import { useRequest } from '../../../shared/index.ts'
import { GateStrip } from '../gates/GateStrip.tsx'
import { Card } from '../settings/tabs/backup/Card.tsx'
import { RestartApp } from '../settings/tabs/backup/RestartApp.tsx'
import styles from './RestartDue.module.css'

/** Shows only the button for the restart once a backup was restored. Work in the old workspace would be lost. */
export function RestartDue({ children }: { children: ReactNode }) {
  const { value: restored, replace } = useRequest(() => window.tavik.workspaceFs.restored())
  // What `onRestored` returns serves as the effect's cleanup.
  useEffect(() => window.tavik.workspaceFs.onRestored(replace), [replace])
  if (!restored) return children
  return (
    <main className={styles.screen}>
      <GateStrip />
      <Card
        title="✓ RESTORE COMPLETE"
        description="Restart DuvevOV to open the restored workspace. Nothing else can be done until then: it would be lost."
        state="done"
      >
        <p className="value">Safety backup saved to: {restored.safetyBackup}</p>
        <RestartApp regId="settings.restart-app" />
      </Card>
    </main>
  )
}
