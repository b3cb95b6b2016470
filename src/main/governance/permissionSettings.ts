import { shell } from 'electron'
import { ExplainedError } from '../errors/index.ts'

/** Shows where the user lets DuvevOV control the computer or see its screen. */
export async function openPermissionSettings(pane: unknown): Promise<void> {
  if (process.platform !== 'darwin') {
    throw new ExplainedError(
      'Only macOS asks for this permission: there is nothing to allow on this computer.',
    )
  }
  const list = pane === 'accessibility' ? 'Privacy_Accessibility' : 'Privacy_ScreenCapture'
  await shell.openExternal(`x-apple.systempreferences:com.apple.preference.security?${list}`)
}
