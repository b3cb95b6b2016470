import { BackupNow } from './BackupNow.tsx'
import { Diagnostics } from './Diagnostics.tsx'
import { MoveWorkspaceSection } from './MoveWorkspaceSection.tsx'
import { RestoreBackup } from './RestoreBackup.tsx'

/** The whole workspace: saved, brought back, looked over and moved. */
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
