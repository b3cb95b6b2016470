import type { ControlConfig, MeetingConfig, OverlayPrefs, ScreenRect } from '../../../contract/index.ts'
import { ACCENT_SWATCHES, DEFAULT_PREFS } from '../../../contract/overlay.ts'
import { jsonPref } from './jsonPref.ts'

export interface SearchConfig {
  /** The chosen web search provider. */
  readonly searchProviderId: string | null
}

export const { get: getMeetingConfig, set: setMeetingConfig } = jsonPref<MeetingConfig>(
  'meeting_config',
  ({ replyMode }) => ({ replyMode: replyMode === 'text' ? 'text' : 'speak' }),
)

/** How pages of calls mark whoever speaks, as a CSS selector. The services change it without notice. */
export const { get: getSpeakerMarks } = jsonPref<Record<'meet' | 'teams', string>>(
  'meeting_speaker_marks',
  ({ meet, teams }) => ({
    meet: meet ?? '[jsname="QgSmzd"].sxlEM',
    teams: teams ?? '[data-tid="voice-level-stream-outline"][data-is-speaking="true"]',
  }),
)

export const { get: getSearchConfig, set: setSearchConfig } = jsonPref<SearchConfig>(
  'search_config',
  ({ searchProviderId: id }) => ({ searchProviderId: typeof id === 'string' ? id : null }),
)

/** Where the user has left the cockpit's window, if that is known. */
export const { get: getCockpitPlace, set: setCockpitPlace } = jsonPref<Partial<ScreenRect>>(
  'chief_cockpit_placement',
  ({ x, y, width, height }) => ({ x, y, width, height }),
)

export const { get: getControlConfig, set: setControlConfig } = jsonPref<ControlConfig>(
  'control_config',
  stored => ({ recordingMode: 'off', retentionDays: 7, ...stored }),
)

export const { get: getOverlayPrefs, set: setOverlayPrefs } = jsonPref<OverlayPrefs>(
  'chief_overlay_prefs',
  stored => {
    const accentColor = ACCENT_SWATCHES.find(color => color === stored.accentColor) ?? ACCENT_SWATCHES[0]
    return { ...DEFAULT_PREFS, ...stored, accentColor }
  },
)
