/*
 * Lists the applications an agent can be given access to: first those of the library, then those
 * registered by hand. The library rows wait until the scan is over, and a failed scan puts its
 * message above them. Permissions in the record that have no counterpart in the library become the
 * rows added by hand. Registering is offered only on a Mac, and when it ends the lower part is
 * scrolled into sight.
 */
import { useEffect, useRef } from 'react'
import { ErrorLine } from '../../../../shared/ErrorLine.tsx'
import { isMac } from '../../../lib/platform.ts'
import { WorkButton } from '../../controls/WorkButton.tsx'
import { outsideLibrary } from '../permissions.ts'
import { LibraryApp, ManualApp } from './AppRows.tsx'
import type { StepProps } from './Step.tsx'
import styles from './Steps.module.css'

export function Apps({ record, change, applications }: StepProps) {
  const { library, scan, register } = applications

  // A new row or an error message can lie below the edge, so it is scrolled into sight.
  const own = useRef<HTMLDivElement>(null)
  // Holds what underWay was when the effect last ran. It is a ref because a change to it must not
  // cause another render.
  const registering = useRef(false)
  // Scrolls only when underWay goes from true to false. On the first run the ref is still false,
  // so opening the step doesn't scroll; when registering starts, the ref becomes true, and the
  // next run finds it and scrolls. The comparison must come before the assignment, or the earlier
  // value would be lost.
  useEffect(() => {
    if (registering.current) own.current?.scrollIntoView?.({ block: 'end' })
    registering.current = register.underWay
  }, [register.underWay])

  return (
    <div className={styles.groups}>
      <p className={`second ${styles.line}`}>
        Access to applications counts only while the agent practises there, under Teach.
      </p>
      <div className={styles.rows}>
        {scan.underWay && <p className="empty">Scanning /Applications…</p>}
        <ErrorLine>
          {scan.error &&
            `The applications could not be listed: ${scan.error} Go one step back and return to try again.`}
        </ErrorLine>
        {!scan.underWay &&
          library.map(app => (
            <LibraryApp key={app.id} app={app} record={record} change={change} applications={applications} />
          ))}
      </div>
      <div ref={own} className={styles.rows}>
        <div className={styles.row}>
          <div className={styles.grow}>
            <p className="title">Don't see your app?</p>
            <p className={`second ${styles.line}`}>
              {isMac()
                ? 'Register any installed .app manually'
                : 'Applications can be located and registered by hand only on macOS so far.'}
            </p>
          </div>
          {isMac() && (
            <WorkButton
              regId="settings.register-app"
              surface="settings"
              className="button"
              underWay={register.underWay}
              onClick={register.run}
            >
              + Register app
            </WorkButton>
          )}
        </div>
        <ErrorLine>{register.error}</ErrorLine>
        {outsideLibrary(record.appPermissions, library).map(permission => (
          <ManualApp key={permission.bundleId} permission={permission} change={change} />
        ))}
      </div>
    </div>
  )
}
