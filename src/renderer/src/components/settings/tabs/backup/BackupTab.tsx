/*
 * Stacks the cards for backup, restore, diagnostics and move under one heading; it holds no state
 * and passes them no props.
 */
import { BackupNow } from './BackupNow.tsx'
import { Diagnostics } from './Diagnostics.tsx'
import { MoveWorkspaceSection } from './MoveWorkspaceSection.tsx'
import { RestoreBackup } from './RestoreBackup.tsx'

/** Backup, restore and move of the whole workspace. */
export function BackupTab() {
  return (
    <>
      <h3 className="caption">WORKSPACE BACKUP & RESTORE</h3>
      <BackupNow />
      <RestoreBackup />
      <Diagnostics />
      <MoveWorkspaceSection />
    </>
  )
}
