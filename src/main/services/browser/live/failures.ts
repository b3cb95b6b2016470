/*
 * Turns a failed AppleScript run into a sentence that tells the user what to do next.
 * howToLetControl has the first say, and only what it leaves unanswered is sorted by error number.
 */
import { howToLetControl, type ScriptFailure } from '../../../frame/desktopAccess/index.ts'

const OTHER_SETTINGS: Readonly<Record<string, string>> = {
  Safari: 'Settings → Advanced → "Show features for web developers", then Settings → Developer',
  'Safari Technology Preview':
    'Settings → Advanced → "Show features for web developers", then Settings → Developer',
  Vivaldi: 'Settings → Privacy',
}

/** What a user can do about a script that an application refused or didn't answer. */
export function explainFailure(failure: ScriptFailure, application: string): string {
  const refused = howToLetControl(failure, application)
  if (refused) return refused
  switch (failure.number) {
    case 8:
    case 12: {
      // Safari's entry is itself a path, so the sentence reads on from "Settings → Developer" to
      // the switch. Browsers without an entry get "View → Developer".
      const setting = OTHER_SETTINGS[application] ?? 'View → Developer'
      return `${application} blocks JavaScript from Apple Events by default. Turn it on once in ${application}: ${setting} → Allow JavaScript from Apple Events, then ask me again.`
    }
    case -1719:
    case -1728:
      return `${application} has no open window to read.`
    // whileRunning raises this number itself, so that a closed browser isn't started.
    case -600:
      return `${application} is not running any more. Open the page and ask me again.`
    default:
      return `could not read the page from ${application} — ${failure.said.slice(0, 200)}`
  }
}
