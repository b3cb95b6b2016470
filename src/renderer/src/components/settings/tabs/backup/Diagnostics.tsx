/*
 * Runs the workspace diagnostics on request and shows their report, including a row that can empty
 * the folder of deleted artifacts. The report itself decides what the card draws: null gives the
 * run button, anything else the results. Report and its row never change it themselves but hand a
 * new value up through callbacks. Emptying the folder therefore corrects the report in place,
 * without another run.
 */
import { useState } from 'react'
import type { DiagnosticsReport } from '../../../../../../contract/index.ts'
import { fmtBytes } from '../../../../../../contract/workspace.ts'
import { ErrorLine, useAction } from '../../../../../shared/index.ts'
import { fileManagerName } from '../../../../lib/platform.ts'
import { inFull } from '../../../../lib/wording.ts'
import { useKept } from '../../kept.tsx'
import styles from './Backup.module.css'
import { Card, CardButton, CardButtons } from './Card.tsx'

/**
 * Must have a sign for each severity that a result can carry, since Report looks it up without a
 * fallback.
 */
const SIGNS = { ok: '✓', warn: '⚠', error: '✕' } as const

export function Diagnostics() {
  const [report, setReport] = useKept<DiagnosticsReport | null>('backup.diagnostics', null)
  // The report is stored only when the call succeeds. After a failure it stays null, so the button
  // remains and the error is shown above it.
  const run = useAction(async () => setReport(await window.tavik.workspaceFs.diagnostics()))
  return (
    <Card
      title="Workspace Diagnostics"
      description="Checks DB integrity, directory structure, permissions, orphaned artifacts, and available disk space."
      state={report ? 'done' : run.underWay ? 'running' : 'idle'}
    >
      {report ? (
        <Report report={report} onChange={setReport} />
      ) : (
        <>
          <ErrorLine>{run.error}</ErrorLine>
          <CardButtons>
            <CardButton regId="settings.run-diagnostics" disabled={run.underWay} onClick={() => run.run()}>
              {run.underWay ? 'RUNNING…' : 'RUN DIAGNOSTICS'}
            </CardButton>
          </CardButtons>
        </>
      )}
    </Card>
  )
}

interface ReportProps {
  report: DiagnosticsReport
  /**
   * Null discards the report. RUN AGAIN uses this and so leads back to the run button; it doesn't
   * start the checks itself.
   */
  onChange(report: DiagnosticsReport | null): void
}

function Report({ report, onChange }: ReportProps) {
  // The results are drawn as they come, while deletedArtifacts gets its own row at the end because
  // it offers an action. After emptying, only its numbers are set to 0, and ranAt still tells when
  // the checks ran.
  const { ranAt, results, deletedArtifacts } = report
  return (
    <>
      <p className="value">Last run: {inFull(ranAt)}</p>
      <ul className={`plain ${styles.results}`}>
        {results.map(({ label, detail, severity }) => (
          <li key={label} data-severity={severity}>
            <span className={styles.sign}>{SIGNS[severity]}</span>
            <div>
              <strong>{label}</strong>
              <p className="second">{detail}</p>
            </div>
          </li>
        ))}
        <DeletedArtifacts
          {...deletedArtifacts}
          onEmptied={() => onChange({ ...report, deletedArtifacts: { count: 0, bytes: 0 } })}
        />
      </ul>
      <CardButtons>
        <CardButton regId="settings.run-again" onClick={() => onChange(null)}>
          RUN AGAIN
        </CardButton>
      </CardButtons>
    </>
  )
}

interface DeletedArtifactsProps {
  count: number
  bytes: number
  onEmptied(): void
}

/**
 * The numbers come from the report, but the question and the success note are local to the row.
 * With count 3, a confirmed deletion that answers 3 leaves count 0 and emptied 3: the sign turns
 * to ✓, the EMPTY NOW button goes, and "✓ EMPTIED (3)" appears.
 */
function DeletedArtifacts({ count, bytes, onEmptied }: DeletedArtifactsProps) {
  const [isAsking, setAsking] = useState(false)
  // Null until a deletion has succeeded, so that a deletion of 0 files is still reported.
  const [emptied, setEmptied] = useState<number | null>(null)
  const empty = useAction(async () => {
    const answer = await window.tavik.workspaceFs.emptyDeletedArtifacts()
    // Closes the question for a refusal as well as for a success. If the call throws, this line
    // isn't reached and the question stays open for another try.
    setAsking(false)
    if (answer.ok) {
      setEmptied(answer.count)
      onEmptied()
    }
    return answer
  })
  return (
    <li data-severity={count > 0 ? 'warn' : 'ok'}>
      <span className={styles.sign}>{count > 0 ? SIGNS.warn : SIGNS.ok}</span>
      <div>
        <strong>Deleted Artifacts</strong>
        <p className="second">
          {count > 0
            ? `${count} file(s) — ${fmtBytes(bytes)} — recoverable via ${fileManagerName()}`
            : 'DeletedArtifacts/ is empty.'}
        </p>
        <ErrorLine>{empty.error}</ErrorLine>
        {isAsking && (
          <>
            <p className={`second ${styles.failed}`}>
              Permanently delete all {count} file(s) from DeletedArtifacts/? This cannot be undone.
            </p>
            <CardButtons>
              <CardButton
                regId="settings.cancel-7"
                disabled={empty.underWay}
                onClick={() => setAsking(false)}
              >
                CANCEL
              </CardButton>
              <CardButton
                regId="settings.confirm-empty"
                className="destructive"
                disabled={empty.underWay}
                onClick={() => empty.run()}
              >
                {empty.underWay ? 'DELETING…' : 'CONFIRM EMPTY'}
              </CardButton>
            </CardButtons>
          </>
        )}
      </div>
      {emptied !== null && <span className="caption">✓ EMPTIED ({emptied})</span>}
      {count > 0 && !isAsking && (
        <CardButton regId="settings.empty-now" className="small destructive" onClick={() => setAsking(true)}>
          EMPTY NOW
        </CardButton>
      )}
    </li>
  )
}
