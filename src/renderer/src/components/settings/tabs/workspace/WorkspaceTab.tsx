import { settingsPalette } from '../../../../palette.ts'
import { BootCascadeToggle } from '../../../boot/BootCascadeToggle.tsx'

export function WorkspaceTab() {
  return (
    <>
      <BootCascadeToggle C={settingsPalette} />
      <p className="empty">The other settings of the workspace are not available yet.</p>
    </>
  )
}
