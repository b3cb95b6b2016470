/*
 * Replaces the workspace with a backup archive that the user picks and reviews. The preview yields
 * the path and manifest of the archive, the review shows the manifest, and confirming sends the
 * path back to be restored. The state is shared at module level and moves from idle through
 * preview, confirming and running. It ends in idle after a success and in error after a failure.
 * Cancel and dismiss lead back to idle as well.
 */
import {
  type BackupManifest,
  fmtBytes,
  type WorkspaceProgress,
} from '../../../../../../contract/workspace.ts'
import { inHome } from '../../../../lib/platform.ts'
import { playDestructiveWarning } from '../../../../lib/sounds.ts'
import { createValue } from '../../../../lib/value.ts'
import { grouped, inFull } from '../../../../lib/wording.ts'
import styles from './Backup.module.css'
import { Card, CardButton, CardButtons, CardDetails, Failure, Progress } from './Card.tsx'
import { answerOrFailure, withProgress } from './longWork.ts'

/**
 * There is no 'done', unlike in the other long tasks, since a success resets the card. A failure
 * can carry the path of the safety backup, so that the user can find it.
 */
type State =
  | { readonly at: 'idle' | 'preview' }
  | { readonly at: 'confirming'; readonly archive: string; readonly manifest: BackupManifest }
  | { readonly at: 'running'; readonly progress?: WorkspaceProgress }
  | { readonly at: 'error'; readonly error: string; readonly safety?: string }

/**
 * Kept outside the component, so that leaving the tab loses neither a pending review nor a running
 * restore.
 */
const restore = createValue<State>({ at: 'idle' })
const reset = () => restore.set({ at: 'idle' })

/**
 * Only reads the archive for the review; the restore itself waits for confirmRestore. While the
 * state is 'preview', the button is disabled and shows "OPENING…".
 */
async function startRestorePreview() {
  restore.set({ at: 'preview' })
  const answer = await answerOrFailure(window.tavik.workspaceFs.restorePreview)
  // Path and manifest are stored together, so that what the user confirms belongs to the archive
  // that is restored. A refusal without an error text goes back to idle with no message.
  if (answer.ok) {
    restore.set({ at: 'confirming', archive: answer.archivePath, manifest: answer.manifest })
    playDestructiveWarning()
  } else if (answer.error === undefined) reset()
  else restore.set({ at: 'error', error: answer.error })
  return answer
}

/**
 * Leaves 'confirming' at once, which removes the confirm button and keeps a second click from
 * starting another restore.
 */
async function confirmRestore(archive: string) {
  restore.set({ at: 'running' })
  const { restoreExecute, onRestoreProgress, offRestoreProgress } = window.tavik.workspaceFs
  const show = (progress: WorkspaceProgress) => restore.set({ at: 'running', progress })
  const answer = await withProgress({ on: onRestoreProgress, off: offRestoreProgress, show }, () =>
    restoreExecute(archive),
  )
  // The whole window now says that a restart is needed, so this card has nothing more to say.
  if (answer.ok) reset()
  else {
    // A refusal may name the safety backup, but a failure built from a thrown error is only { ok:
    // false, error }. In that case safety is undefined and the card leaves out the line with the
    // path.
    const safety = 'implicitBackupPath' in answer ? answer.implicitBackupPath : undefined
    restore.set({ at: 'error', error: answer.error, safety })
  }
  return answer
}

export function RestoreBackup() {
  const state = restore.useValue()
  // Idle and preview share one button, so it stays in place and changes only its label and its
  // disabled state.
  const isPicking = state.at === 'preview'
  return (
    <Card
      title="Restore from Backup"
      description="Replaces the current workspace with a previous backup snapshot. A safety backup of your current workspace is created automatically before any files are touched."
      state={state.at}
      reviewing={state.at === 'confirming'}
    >
      {(state.at === 'idle' || isPicking) && (
        <CardButtons>
          <CardButton
            regId="settings.start-restore-preview"
            disabled={isPicking}
            onClick={startRestorePreview}
          >
            {isPicking ? 'OPENING…' : 'RESTORE FROM BACKUP'}
          </CardButton>
        </CardButtons>
      )}
      {state.at === 'confirming' && <Review {...state} />}
      {state.at === 'running' && <Progress of={state.progress} isAmber />}
      {state.at === 'error' && (
        <Failure title="✕ RESTORE FAILED" error={state.error} regId="settings.dismiss-3" onDismiss={reset}>
          {state.safety && <p className="value">Safety backup at: {state.safety}</p>}
        </Failure>
      )}
    </Card>
  )
}

/**
 * The manifest serves only for display. Of the state, just the archive path goes on to
 * confirmRestore.
 */
function Review({ archive, manifest }: Extract<State, { at: 'confirming' }>) {
  const { timestamp, fileCount, totalUncompressedBytes, originalWorkspacePath } = manifest
  return (
    <>
      <p className={`caption ${styles.warning}`}>⚠ DESTRUCTIVE OPERATION — REVIEW BEFORE CONFIRMING</p>
      <CardDetails
        of={[
          ['Backup date', inFull(timestamp)],
          ['File count', grouped(fileCount)],
          ['Uncompressed size', fmtBytes(totalUncompressedBytes)],
          ['Original path', originalWorkspacePath],
        ]}
      />
      <p className="second">
        This will replace your current workspace. A safety backup will be created first at{' '}
        {inHome('DuvevOV-Safety-Backups')}.
      </p>
      <p className="second">
        Afterwards you sign in with the <strong>user name and password of the backup</strong>.
      </p>
      <CardButtons>
        <CardButton regId="settings.cancel-6" onClick={reset}>
          CANCEL
        </CardButton>
        <CardButton
          regId="settings.confirm-restore"
          className="destructive"
          onClick={() => confirmRestore(archive)}
        >
          CONFIRM RESTORE
        </CardButton>
      </CardButtons>
    </>
  )
}
