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

/**
 * Touch ID needs a person, so it is only there if a test stands in for one. A question without an answer counts as
 * cancelled.
 */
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
