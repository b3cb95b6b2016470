/*
 * Draws the card that starts a workspace backup and follows it to its result. A click moves the
 * shared state from idle to running, each progress report replaces the running state, and the
 * answer turns it into done, error or idle. The card only reads that state and draws one branch
 * for each value of its "at" field.
 */
import { fmtBytes, type WorkspaceProgress } from '../../../../../../contract/workspace.ts'
import { createValue } from '../../../../lib/value.ts'
import { KeyProtection } from '../../../controls/KeyProtection.tsx'
import styles from './Backup.module.css'
import { Card, CardButton, CardButtons, Failure, Progress } from './Card.tsx'
import { withProgress } from './longWork.ts'

type State =
  | { readonly at: 'idle' }
  | { readonly at: 'running'; readonly progress?: WorkspaceProgress }
  | { readonly at: 'done'; readonly path: string; readonly size: number }
  | { readonly at: 'error'; readonly error: string }

/**
 * Lives in the module and not in the component, so a backup that ends while the card is unmounted
 * still records its result here.
 */
const backup = createValue<State>({ at: 'idle' })
const reset = () => backup.set({ at: 'idle' })

/**
 * Sets 'running' before the request, which removes the start button at once. withProgress stops
 * listening before it returns, so the final state is set after the listener is gone.
 */
async function startBackup() {
  backup.set({ at: 'running' })
  const { backupStart, onBackupProgress, offBackupProgress } = window.tavik.workspaceFs
  const show = (progress: WorkspaceProgress) => backup.set({ at: 'running', progress })
  const answer = await withProgress({ on: onBackupProgress, off: offBackupProgress, show }, backupStart)
  // An answer has three outcomes: success shows path and size, a refusal without an error text
  // goes back to idle silently, and one with a text shows the failure.
  if (answer.ok) backup.set({ at: 'done', path: answer.destPath, size: answer.archiveSizeBytes })
  else if (answer.error === undefined) reset()
  else backup.set({ at: 'error', error: answer.error })
  return answer
}

export function BackupNow() {
  const state = backup.useValue()
  return (
    <Card
      title="Backup Now"
      description={
        <>
          Creates a full snapshot of your workspace (vault, projects, artifacts, DB) as a .zip archive. API
          keys are <KeyProtection /> and may not be portable to a different machine.
        </>
      }
      state={state.at}
    >
      {state.at === 'idle' && (
        <CardButtons>
          <CardButton regId="settings.backup-now" onClick={startBackup}>
            BACKUP NOW
          </CardButton>
        </CardButtons>
      )}
      {state.at === 'running' && <Progress of={state.progress} />}
      {state.at === 'done' && (
        <>
          <p className={`caption ${styles.done}`}>✓ BACKUP COMPLETE</p>
          <p className="value">{state.path}</p>
          <p className="value">{fmtBytes(state.size)}</p>
          <CardButtons>
            <CardButton regId="settings.backup-again" onClick={reset}>
              BACKUP AGAIN
            </CardButton>
          </CardButtons>
        </>
      )}
      {state.at === 'error' && (
        <Failure title="✕ BACKUP FAILED" error={state.error} regId="settings.dismiss-2" onDismiss={reset} />
      )}
    </Card>
  )
}
