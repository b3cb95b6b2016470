/*
 * Shows how many artifacts and logs the active workspace has and how much space they take. The
 * numbers are a snapshot from the main process, which REFRESH requests anew.
 */
import { fmtBytes } from '../../../../../../contract/workspace.ts'
import { ErrorLine, RegButton, useRequest } from '../../../../../shared/index.ts'
import { grouped } from '../../../../lib/wording.ts'
import styles from './Workspace.module.css'

export function Stats() {
  const stats = useRequest(() => window.tavik.workspaceFs.getStats())
  // Drawn independently of each other: "Loading…" needs both to be missing, so a first request
  // that fails leaves just the error. If there is a value next to an error, both are shown.
  const { value, error } = stats
  return (
    <section className={styles.box} aria-label="Active workspace stats">
      <header className={styles.name}>
        <h4 className="caption">ACTIVE WORKSPACE STATS</h4>
        <span className="badge">READ ONLY</span>
        <RegButton
          regId="settings.refresh-stats"
          surface="settings"
          className="button small"
          onClick={() => stats.again()}
        >
          REFRESH
        </RegButton>
      </header>
      <ErrorLine>{error}</ErrorLine>
      {value ? (
        <dl className={styles.stats}>
          <dt>Artifacts</dt>
          <dd className="value">
            {grouped(value.artifactCount)} · {fmtBytes(value.artifactBytes)}
          </dd>
          <dt>Logs</dt>
          <dd className="value">
            {grouped(value.logCount)} · {fmtBytes(value.logBytes)}
          </dd>
        </dl>
      ) : (
        !error && <p className="empty">Loading…</p>
      )}
    </section>
  )
}
