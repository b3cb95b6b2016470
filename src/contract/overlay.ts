import type { ScreenRect } from './control.ts'
import type { ShortText } from './texts.ts'
import type { LevelEvent, TtsAudioChunk } from './voice.ts'

export const ACCENT_SWATCHES = ['#00E5FF', '#FF9100', '#7C4DFF', '#00E676'] as const

export type AccentColor = (typeof ACCENT_SWATCHES)[number]

/** How the orb looks. Its numbers are factors, 1 being the usual. */
export interface OverlayPrefs {
  /** Stays opaque and clickable while another application is in front. */
  readonly pinned: boolean
  readonly unfocusedOpacity: number
  readonly sizeScale: number
  readonly animationIntensity: number
  readonly accentColor: AccentColor
  readonly glowIntensity: number
  readonly particleDensity: number
  readonly ringSpeed: number
  readonly cockpitHidesOrb: boolean
}

export const DEFAULT_PREFS: OverlayPrefs = {
  pinned: false,
  unfocusedOpacity: 0.3,
  sizeScale: 1,
  animationIntensity: 1,
  accentColor: '#00E5FF',
  glowIntensity: 1,
  particleDensity: 1,
  ringSpeed: 1,
  cockpitHidesOrb: true,
}

/** The orb's window at the usual size. */
export const CONSOLE_W = 760
export const CONSOLE_H = 560
/** The side of the square in its middle that the orb is drawn in. */
export const ORB_CANVAS_SIZE = 340
/** The radius of the orb's core, as a part of that side. */
export const ORB_VISUAL_BASE_FRACTION = 0.135
/** The radius of the outer ring, in those of the core. */
export const ORB_OUTER_RING_FACTOR = 1.72
/** Within the outer ring the orb feels the pointer. */
export const ORB_CORE_HIT_FRACTION = ORB_VISUAL_BASE_FRACTION * ORB_OUTER_RING_FACTOR

export type ChiefState = 'idle' | 'thinking' | 'speaking' | 'listening' | 'engaged' | 'meeting' | 'acting'

export interface ChiefStateChange {
  readonly state: ChiefState
  /** From 0 to 1. */
  readonly intensity?: number
  /** Which part of the system set the state. */
  readonly context?: string
  /** Whether the microphone is open. */
  readonly isHearing?: boolean
}

export interface ConsoleInfo {
  /** The conversation that the main window shows. */
  readonly sessionId: string | null
  readonly userName: string
}

export interface OverlayRequests {
  'overlay:getPrefs': () => OverlayPrefs
  /** An accent colour that isn't offered becomes the first of those that are. */
  'overlay:setPrefs': (
    patch: Partial<Omit<OverlayPrefs, 'accentColor'>> & { readonly accentColor?: ShortText },
  ) => OverlayPrefs
  'overlay:resetPosition': () => void
  /** Previews the orb as it is at work ("full"), listening ("ambient") or, with anything else, at rest. */
  'overlay:requestResize': (size: ShortText) => void
  /** Null where nobody can see it. */
  'overlay:getWindowState': () => { bounds: ScreenRect; opacity: number; focusable: boolean } | null
  /** What the chief is doing now, for a page that has just been opened. */
  'overlay:getState': () => ChiefStateChange
  'overlay:getConsoleInfo': () => ConsoleInfo
  /** The upper left corner of the orb's window. */
  'overlay:getPosition': () => [x: number, y: number]
  /** What the page asked for last. */
  'overlay:getIgnoreMouseState': () => boolean | null
}

export interface OverlayReports {
  /** Whether clicks go through the orb's window. */
  'overlay:setIgnoreMouse': (ignore: boolean) => void
  'overlay:setWindowPosition': (x: number, y: number) => void
  /** The user has let the orb go there. */
  'overlay:dragEnd': (x: number, y: number) => void
  'overlay:ensureOnScreen': () => void
  /** How loud the chief speaks, while it does. */
  'overlay:ttsLevels': (levels: LevelEvent) => void
  /** Opens the cockpit, brings it back when it is minimised, or closes it. */
  'cockpit:toggle': () => void
  /** Brings it to the front where it is open already. */
  'cockpit:open': () => void
}

export interface OverlayPushes {
  'chief:stateChange': (change: ChiefStateChange) => void
  /** A piece of the chief's reply has come. */
  'chief:pulse': (pulse: { rate: number }) => void
  'overlay:focusChange': (change: { focused: boolean }) => void
  'chief:ttsAudio': (chunk: TtsAudioChunk) => void
  'chief:micLevels': (levels: LevelEvent) => void
  'chief:ttsLevels': (levels: LevelEvent) => void
  /** Why the user wasn't heard, or can't hear the reply. Null once they try again. */
  'chief:notice': (notice: string | null) => void
  'overlay:consoleInfo': (info: ConsoleInfo) => void
  'overlay:prefsChange': (prefs: OverlayPrefs) => void
}
