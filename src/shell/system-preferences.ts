import type { SystemPreferences } from 'electron'
import { ask, hasPerson, onAct } from './person.ts'

type Served = Pick<
  SystemPreferences,
  | 'canPromptTouchID'
  | 'promptTouchID'
  | 'isTrustedAccessibilityClient'
  | 'getMediaAccessStatus'
  | 'askForMediaAccess'
>

/** What the person has declined in the system's settings, such as `screen` or `accessibility`. */
const declined = new Set<string>()
onAct<{ readonly permission: string }>('systemPreferences.decline', ({ permission }) =>
  declined.add(permission),
)
onAct<{ readonly permission: string }>('systemPreferences.allow', ({ permission }) =>
  declined.delete(permission),
)

const getMediaAccessStatus: Served['getMediaAccessStatus'] = mediaType =>
  declined.has(mediaType) ? 'denied' : 'granted'

/**
 * Touch ID needs a person, so it is only there if a test stands in for one. A question without an answer counts as
 * cancelled.
 */
const onMac: Served = {
  canPromptTouchID: hasPerson,
  async promptTouchID(reason) {
    const { error } = await ask('systemPreferences.promptTouchID', { reason }, { error: 'Canceled by user.' })
    if (error) throw new Error(error)
  },
  isTrustedAccessibilityClient: () => !declined.has('accessibility'),
  getMediaAccessStatus,
  askForMediaAccess: async mediaType =>
    !declined.has(mediaType) && ask('systemPreferences.askForMediaAccess', { mediaType }, true),
}

export const systemPreferences = process.platform === 'win32' ? ({ getMediaAccessStatus } as Served) : onMac
