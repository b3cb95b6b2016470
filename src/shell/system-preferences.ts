import type { SystemPreferences } from 'electron'
import { ask, hasPerson } from './person.ts'

type Served = Pick<
  SystemPreferences,
  | 'canPromptTouchID'
  | 'promptTouchID'
  | 'isTrustedAccessibilityClient'
  | 'getMediaAccessStatus'
  | 'askForMediaAccess'
>

/** A finger needs a person: without one there is no sensor. What isn't answered counts as cancelled. */
export const systemPreferences: Served = {
  canPromptTouchID: hasPerson,
  async promptTouchID(reason) {
    const { error } = await ask('systemPreferences.promptTouchID', { reason }, { error: 'Canceled by user.' })
    if (error) throw new Error(error)
  },
  isTrustedAccessibilityClient: () => true,
  getMediaAccessStatus: () => 'granted',
  askForMediaAccess: mediaType => ask('systemPreferences.askForMediaAccess', { mediaType }, true),
}
