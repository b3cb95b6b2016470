import type { ChiefState, OverlayPrefs } from '../../../contract/index.ts'
import type { OrbProps } from './engine.ts'

export type OrbMode = 'idle' | 'thinking' | 'speaking' | 'ptt' | 'engaged' | 'meeting'

const MODES: Readonly<Record<ChiefState, OrbMode>> = {
  idle: 'idle',
  thinking: 'thinking',
  speaking: 'speaking',
  listening: 'ptt',
  engaged: 'engaged',
  meeting: 'meeting',
  acting: 'idle',
}

/** A press on the orb is a click up to this length. If it lasts longer, the user speaks during it. */
export const QUICK_CLICK_MS = 250

export const chiefStateToOrbMode = (state: ChiefState): OrbMode => MODES[state]

/** What a mode is called, and in which colour; without one, in the user's accent. */
export const MODE_INFO: Readonly<Record<OrbMode, { readonly label: string; readonly color?: string }>> = {
  idle: { label: 'AMBIENT' },
  thinking: { label: 'PROCESSING' },
  speaking: { label: 'RESPONDING' },
  ptt: { label: 'MIC HOT', color: '#FF9100' },
  engaged: { label: 'ATTENDING', color: '#00E676' },
  meeting: { label: 'MEETING', color: '#FF3D00' },
}

/** How lively the orb is: half as much while the user is elsewhere. */
export const focusK = ({ animationIntensity }: OverlayPrefs, focused: boolean): number =>
  animationIntensity * (focused ? 1 : 0.5)

export function enginePropsFrom(prefs: OverlayPrefs, focused: boolean): Partial<OrbProps> {
  const k = focusK(prefs, focused)
  return {
    accentColor: prefs.accentColor,
    orbScale: 1,
    glowIntensity: prefs.glowIntensity,
    particleDensity: prefs.particleDensity * k,
    ringSpeed: prefs.ringSpeed * k,
  }
}
