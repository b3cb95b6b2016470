/*
 * Moves the workspace to another folder in guarded steps, and later offers to delete the folder it
 * left. The shared state goes from idle through picking and preflight to confirming, where the
 * user reviews what the check found. Only the confirm button there starts the migration, which
 * ends in done or error. Cancelling, dismissing an error or leaving the folder dialog leads back
 * to idle. The former folder is handled apart from this state, with its own request and flags, and
 * is shown only while no move is being reviewed or run.
 */
import {
  fmtBytes,
  type MigrationPreFlight,
  type WorkspaceProgress,
} from '../../../../../../contract/workspace.ts'
import { ErrorLine, useAction, useRequest } from '../../../../../shared/index.ts'
import { inHome } from '../../../../lib/platform.ts'
import { playDestructiveWarning } from '../../../../lib/sounds.ts'
import { createValue } from '../../../../lib/value.ts'
import { useKept } from '../../kept.tsx'
import styles from './Backup.module.css'
import { Card, CardButton, CardButtons, CardDetails, Failure, Progress } from './Card.tsx'
import { answerOrFailure, withProgress } from './longWork.ts'
import { RestartApp } from './RestartApp.tsx'

/**
 * Just the successful result of the check, so the review can rely on paths, size and warnings
 * being there.
 */
type Checked = Extract<MigrationPreFlight, { ok: true }>

/**
 * Each stage carries only the data that it shows. A running move may have no progress yet, and the
 * card then says that the migration is starting.
 */
type State =
  | { readonly at: 'idle' | 'picking' | 'preflight' }
  | { readonly at: 'confirming'; readonly checked: Checked }
  | { readonly at: 'running'; readonly progress?: WorkspaceProgress }
  | { readonly at: 'done'; readonly path: string; readonly backup: string }
  | { readonly at: 'error'; readonly error: string }

/**
 * Shared by the functions below and by the card. Since it isn't component state, a move goes on
 * and records its result even if the card is unmounted.
 */
const move = createValue<State>({ at: 'idle' })
const reset = () => move.set({ at: 'idle' })

/**
 * Picks the folder and checks it in one go, but changes nothing in the workspace yet. The button
 * is disabled from the first line on, because the state is no longer 'idle', so a second click
 * can't open another dialog.
 */
async function pickAndPreflight() {
  move.set({ at: 'picking' })
  const { migratePick, migratePreFlight } = window.tavik.workspaceFs
  const picked = await answerOrFailure(migratePick)
  // A regular answer of the picker has no "ok" field. Only the failure that answerOrFailure makes
  // from a thrown error has one, so its mere presence tells the two apart.
  if ('ok' in picked) {
    move.set({ at: 'error', error: picked.error })
    return picked
  }
  // Choosing no folder isn't an error: the card returns to its start, and the check is skipped.
  if (picked.canceled) return reset()
  move.set({ at: 'preflight' })
  const checked = await answerOrFailure(() => migratePreFlight(picked.newPath))
  if (checked.ok) {
    // The review is put on screen first and the warning sound follows. A failed check plays no
    // sound and goes to the error state instead.
    move.set({ at: 'confirming', checked })
    playDestructiveWarning()
  } else move.set({ at: 'error', error: checked.error })
  return checked
}

/**
 * Expects the path that the check returned, not the one that was picked; Review passes it on from
 * the checked result.
 */
async function startMigration(target: string) {
  move.set({ at: 'running' })
  const { migrateExecute, onMigrateProgress, offMigrateProgress } = window.tavik.workspaceFs
  const show = (progress: WorkspaceProgress) => move.set({ at: 'running', progress })
  const answer = await withProgress({ on: onMigrateProgress, off: offMigrateProgress, show }, () =>
    migrateExecute(target),
  )
  // The path of the backup is kept with the new location, since the done view lists both. There is
  // no way back to idle from that view, only the restart button.
  if (answer.ok) move.set({ at: 'done', path: answer.newPath, backup: answer.preMigrationBackupPath })
  else move.set({ at: 'error', error: answer.error })
  return answer
}

/**
 * Labels for the three stages in which the same button stays in place. Another stage before the
 * review needs an entry here and a place in the condition that draws the button.
 */
const PICK = { idle: 'CHOOSE NEW LOCATION…', picking: 'SELECTING…', preflight: 'CHECKING…' } as const

export function MoveWorkspaceSection() {
  const state = move.useValue()
  return (
    <Card
      title="Move Workspace"
      description="Relocate your DuvevOV workspace (DB, artifacts, memory vault) to a new folder — for example, an external drive or a different volume. A pre-migration backup is created automatically. The app must restart to use the new location."
      state={state.at}
      reviewing={state.at === 'confirming'}
    >
      {(state.at === 'idle' || state.at === 'picking' || state.at === 'preflight') && (
        <>
          <CardButtons>
            <CardButton
              regId="settings.pick-and-preflight"
              disabled={state.at !== 'idle'}
              onClick={pickAndPreflight}
            >
              {PICK[state.at]}
            </CardButton>
          </CardButtons>
          <FormerFolder />
        </>
      )}
      {state.at === 'confirming' && <Review {...state.checked} />}
      {state.at === 'running' &&
        (state.progress ? (
          <>
            <Progress of={state.progress} isAmber />
            <p className="caption">PHASE: {state.progress.phase.toUpperCase()}</p>
          </>
        ) : (
          <p className="value">Starting migration…</p>
        ))}
      {state.at === 'done' && (
        <>
          <p className={`caption ${styles.done}`}>✓ MIGRATION COMPLETE</p>
          <CardDetails
            of={[
              ['NEW LOCATION', state.path],
              ['PRE-MIGRATION BACKUP', state.backup],
            ]}
          />
          <p className={`second ${styles.warning}`}>
            Restart the app to activate the new workspace location. What you do until then moves along.
          </p>
          <RestartApp regId="settings.restart-app-2" />
        </>
      )}
      {state.at === 'error' && (
        <Failure title="✕ MIGRATION FAILED" error={state.error} regId="settings.dismiss-4" onDismiss={reset}>
          <p className="second">Your original workspace was not modified.</p>
        </Failure>
      )}
    </Card>
  )
}

/**
 * Gets the checked result spread into props. Cancel merely resets the shared state, as nothing has
 * been moved so far. The warnings serve as React keys, so their texts have to differ from each
 * other.
 */
function Review({ currentPath, newPath, estimatedBytes, warnings }: Checked) {
  return (
    <>
      <p className={`caption ${styles.warning}`}>⚠ REVIEW BEFORE CONFIRMING</p>
      <CardDetails
        of={[
          ['Current location', currentPath],
          ['New location', newPath],
          ['Estimated size', fmtBytes(estimatedBytes)],
        ]}
      />
      {warnings.map(warning => (
        <p key={warning} className={`second ${styles.warning}`}>
          ⚠ {warning}
        </p>
      ))}
      <p className="second">
        A pre-migration backup will be saved to {inHome('DuvevOV-Backups')} before anything is moved. Your
        original workspace is <strong>not deleted</strong> — you can clean it up after verifying the new
        location.
      </p>
      <CardButtons>
        <CardButton regId="settings.cancel-8" onClick={reset}>
          CANCEL
        </CardButton>
        <CardButton regId="settings.confirm-move" className="primary" onClick={() => startMigration(newPath)}>
          CONFIRM MOVE
        </CardButton>
      </CardButtons>
    </>
  )
}

/** Shown after a move: the folder that the workspace has left, until that is deleted or opened again. */
function FormerFolder() {
  // The folder is asked for and not taken from the state of the move, because that state doesn't
  // outlast the restart which follows a move.
  const former = useRequest(() => window.tavik.workspaceFs.formerFolder())
  // Both flags use useKept, unlike plain component state, because this section is unmounted
  // whenever the card goes on to the review.
  const [isAsking, setAsking] = useKept('backup.delete-old', false)
  const [isDeleted, setDeleted] = useKept('backup.deleted-old', false)
  const path = former.value
  // Reached only through the second button, after the user has confirmed. The question closes on
  // any answer, and the deleted flag is set only on success. If the call throws, the steps after
  // it are skipped and the question stays open.
  const cleanup = useAction(async () => {
    const answer = await window.tavik.workspaceFs.migrateCleanup(path ?? '')
    setAsking(false)
    if (answer.ok) setDeleted(true)
    // Asks again after a refusal, too, so that the path shown is the one the main process reports
    // now.
    await former.again()
    return answer
  })
  // Comes before the check of the path, because after a deletion there may be no path left and the
  // note would then never be seen. Nothing here sets the flag back to false.
  if (isDeleted) return <p className={`second ${styles.done}`}>✓ Old workspace deleted.</p>
  if (!path) return null
  return (
    <div className={styles.former}>
      <h5 className="title">
        {isAsking ? '⚠ PERMANENT DELETION — CANNOT BE UNDONE' : 'Old workspace location'}
      </h5>
      <p className="value">{path}</p>
      <p className="second">
        {isAsking
          ? 'This will permanently delete the old workspace folder and all its contents. Your data is safe in the new location.'
          : 'Your data exists in both locations. Once you have seen that everything is here, you can permanently delete the old one.'}
      </p>
      <ErrorLine>{cleanup.error}</ErrorLine>
      <CardButtons>
        {isAsking ? (
          <>
            <CardButton
              regId="settings.cancel-9"
              disabled={cleanup.underWay}
              onClick={() => setAsking(false)}
            >
              CANCEL
            </CardButton>
            <CardButton
              regId="settings.yes-delete-old-location"
              className="destructive"
              disabled={cleanup.underWay}
              onClick={() => cleanup.run()}
            >
              {cleanup.underWay ? 'Deleting old workspace…' : 'YES, DELETE OLD LOCATION'}
            </CardButton>
          </>
        ) : (
          <CardButton
            regId="settings.delete-old-location"
            className="destructive"
            onClick={() => setAsking(true)}
          >
            DELETE OLD LOCATION…
          </CardButton>
        )}
      </CardButtons>
    </div>
  )
}
