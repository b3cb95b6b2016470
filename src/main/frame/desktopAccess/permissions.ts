import { app, desktopCapturer, systemPreferences } from 'electron'
import { ExplainedError, messageOf } from '../errors/index.ts'

// macOS only lists applications under its permissions that have asked for them, so these functions also ask.

/**
 * The name under which macOS lists this application. If it isn't installed, that is the name of the program that runs
 * it.
 */
export const listedName = (): string => (app.isPackaged ? 'DuvevOV' : '“Electron” or your terminal')

export type Permission = 'accessibility' | 'screen'

/** Has macOS ask the user, unless they have answered already. */
export async function askFor(permission: Permission): Promise<void> {
  if (process.platform !== 'darwin') return
  if (permission === 'accessibility') systemPreferences.isTrustedAccessibilityClient(true)
  else if (!maySeeScreen()) {
    // This only makes macOS ask the user, and then fails.
    await desktopCapturer
      .getSources({ types: ['screen'] })
      .catch(error => console.log(`[Control] The screen can’t be seen yet: ${messageOf(error)}`))
  }
}

export const maySeeScreen = (): boolean =>
  process.platform !== 'darwin' || systemPreferences.getMediaAccessStatus('screen') === 'granted'

export const howToAllow = (list: 'Screen Recording' | 'Accessibility'): string =>
  `allow ${listedName()} under System Settings → Privacy & Security → ${list}, then start it again.`

/**
 * Throws if the permission to record the screen is missing. Without it, macOS gives pictures of the empty desktop and
 * no error.
 */
export function refuseBlindness(): void {
  if (maySeeScreen()) return
  void askFor('screen')
  throw new ExplainedError(
    `macOS doesn’t let DuvevOV see the screen. To change that, ${howToAllow('Screen Recording')}`,
  )
}

/**
 * Why other applications can't be used; undefined if they can. Without the permission macOS ignores what is sent to
 * them, and gives no error.
 */
export function missingAccess(): string | undefined {
  if (systemPreferences.isTrustedAccessibilityClient(false)) return undefined
  void askFor('accessibility')
  return `macOS doesn’t let DuvevOV use other applications. To change that, ${howToAllow('Accessibility')}`
}
