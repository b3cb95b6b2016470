import { app, desktopCapturer, systemPreferences } from 'electron'
import { ExplainedError, messageOf } from '../errors/index.ts'

// macOS lists under its permissions only applications that have asked for them.

/** The name in these lists. An application that isn't installed has the name of the program that runs it. */
export const listedName = (): string => (app.isPackaged ? 'DuvevOV' : '“Electron” or your terminal')

export type Permission = 'accessibility' | 'screen'

/** Has macOS ask the user, unless they have answered already. */
export async function askFor(permission: Permission): Promise<void> {
  if (process.platform !== 'darwin') return
  if (permission === 'accessibility') systemPreferences.isTrustedAccessibilityClient(true)
  else if (!maySeeScreen()) {
    // It asks, and fails.
    await desktopCapturer
      .getSources({ types: ['screen'] })
      .catch(error => console.log(`[Control] The screen can’t be seen yet: ${messageOf(error)}`))
  }
}

export const maySeeScreen = (): boolean =>
  process.platform !== 'darwin' || systemPreferences.getMediaAccessStatus('screen') === 'granted'

export const howToAllow = (list: 'Screen Recording' | 'Accessibility'): string =>
  `allow ${listedName()} under System Settings → Privacy & Security → ${list}, then start it again.`

/** Without the permission, macOS gives pictures of the bare desktop, and says nothing. */
export function refuseBlindness(): void {
  if (maySeeScreen()) return
  void askFor('screen')
  throw new ExplainedError(
    `macOS doesn’t let DuvevOV see the screen. To change that, ${howToAllow('Screen Recording')}`,
  )
}

/** Why no other application can be used, if so. Without the permission, macOS drops what is sent, and says nothing. */
export function missingAccess(): string | undefined {
  if (systemPreferences.isTrustedAccessibilityClient(false)) return undefined
  void askFor('accessibility')
  return `macOS doesn’t let DuvevOV use other applications. To change that, ${howToAllow('Accessibility')}`
}
