import type { ScreenRect } from './control.ts'
import type { ShortText } from './texts.ts'
import type { LevelEvent, TtsAudioChunk } from './voice.ts'

export const ACCENT_SWATCHES = ['#00E5FF', '#FF9100', '#7C4DFF', '#00E676'] as const

export type AccentColor = (typeof ACCENT_SWATCHES)[number]

/** How the orb looks. The numbers are factors, and 1 is the usual value. */
export interface OverlayPrefs {
  /** Whether the orb stays fully visible and clickable while another application is in front. */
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

/** The size of the orb's window, without scaling. */
export const CONSOLE_W = 760
export const CONSOLE_H = 560
/** The side of the square in the window's middle in which the orb is drawn. */
export const ORB_CANVAS_SIZE = 340
/** The radius of the orb's core, as a fraction of that side. */
export const ORB_VISUAL_BASE_FRACTION = 0.135
/** The radius of the outer ring, as a multiple of that of the core. */
export const ORB_OUTER_RING_FACTOR = 1.72
/** The radius within which the orb reacts to the pointer, which is that of the outer ring. */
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
  /** Changes the orb's look. An accent colour that isn't offered is replaced by the first that is. */
  'overlay:setPrefs': (
    patch: Partial<Omit<OverlayPrefs, 'accentColor'>> & { readonly accentColor?: ShortText },
  ) => OverlayPrefs
  'overlay:resetPosition': () => void
  /** Previews the orb: at work with "full", listening with "ambient", and at rest with anything else. */
  'overlay:requestResize': (size: ShortText) => void
  /** Null if the orb can't be seen. */
  'overlay:getWindowState': () => { bounds: ScreenRect; opacity: number; focusable: boolean } | null
  /** What the chief is doing now, for a page that has just been opened. */
  'overlay:getState': () => ChiefStateChange
  'overlay:getConsoleInfo': () => ConsoleInfo
  /** The upper left corner of the orb's window. */
  'overlay:getPosition': () => [x: number, y: number]
  /** Whether clicks go through the orb's window, as the page last asked for it; null if it never has. */
  'overlay:getIgnoreMouseState': () => boolean | null
}

export interface OverlayReports {
  /** Sets whether clicks go through the orb's window. */
  'overlay:setIgnoreMouse': (ignore: boolean) => void
  'overlay:setWindowPosition': (x: number, y: number) => void
  /** The user has moved the orb to this place and let it go. */
  'overlay:dragEnd': (x: number, y: number) => void
  'overlay:ensureOnScreen': () => void
  /** How loud the chief is speaking. */
  'overlay:ttsLevels': (levels: LevelEvent) => void
  /** Opens the cockpit or closes it. If it is minimised, it comes back. */
  'cockpit:toggle': () => void
  /** Opens the cockpit, or brings it to the front. */
  'cockpit:open': () => void
}

export interface OverlayPushes {
  'chief:stateChange': (change: ChiefStateChange) => void
  /** A piece of the chief's reply has arrived. */
  'chief:pulse': (pulse: { rate: number }) => void
  'overlay:focusChange': (change: { focused: boolean }) => void
  'chief:ttsAudio': (chunk: TtsAudioChunk) => void
  'chief:micLevels': (levels: LevelEvent) => void
  'chief:ttsLevels': (levels: LevelEvent) => void
  /** Why the user wasn't heard, or can't hear the reply. Null when they try again. */
  'chief:notice': (notice: string | null) => void
  'overlay:consoleInfo': (info: ConsoleInfo) => void
  'overlay:prefsChange': (prefs: OverlayPrefs) => void
}
