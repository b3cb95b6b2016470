import type { ScreenRect } from './control.ts'
import type { LevelEvent } from './voice.ts'

export type AccentColor = '#00E5FF' | '#FF9100' | '#7C4DFF' | '#00E676'

export interface OverlayPrefs {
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

export type ChiefState = 'idle' | 'thinking' | 'speaking' | 'listening' | 'engaged' | 'meeting' | 'acting'

export interface ChiefStateChange {
  readonly state: ChiefState
  /** From 0 to 1. */
  readonly intensity?: number
  /** Which part of the system set the state. */
  readonly context?: string
}

export interface ConsoleInfo {
  readonly sessionId: string | null
  readonly userName: string
}

export interface OverlayRequests {
  'overlay:getPrefs': () => OverlayPrefs
  'overlay:setPrefs': (patch: Partial<OverlayPrefs>) => OverlayPrefs
  'overlay:resetPosition': () => void
  'overlay:requestResize': (size: 'full' | 'ambient' | 'minimized') => void
  'overlay:getWindowState': () => { bounds: ScreenRect; opacity: number; focusable: boolean } | null
  'overlay:getConsoleInfo': () => ConsoleInfo
}

export interface OverlayPushes {
  'chief:stateChange': (change: ChiefStateChange) => void
  'chief:micLevels': (levels: LevelEvent) => void
  'chief:ttsLevels': (levels: LevelEvent) => void
  'overlay:consoleInfo': (info: ConsoleInfo) => void
  'overlay:prefsChange': (prefs: OverlayPrefs) => void
}
