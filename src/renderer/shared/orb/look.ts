import type { OverlayPrefs } from '../../../contract/index.ts'

/** The preferences that are numbers. */
type Factor = {
  [Field in keyof OverlayPrefs]: OverlayPrefs[Field] extends number ? Field : never
}[keyof OverlayPrefs]

export interface Range {
  readonly label: string
  readonly field: Factor
  /** In percent. */
  readonly least: number
  readonly most: number
  readonly step: number
}

const range = (label: string, field: Factor, least: number, most: number, step = 5): Range => ({
  label,
  field,
  least,
  most,
  step,
})

/** What can be set by a slider, in the order shown. */
export const BEFORE_ACCENT = [
  range('OPACITY WHEN UNFOCUSED', 'unfocusedOpacity', 10, 60),
  range('OVERLAY SIZE', 'sizeScale', 75, 125),
  range('ANIMATION INTENSITY', 'animationIntensity', 0, 100, 10),
]
export const AFTER_ACCENT = [
  range('GLOW INTENSITY', 'glowIntensity', 0, 160),
  range('PARTICLE DENSITY', 'particleDensity', 0, 180),
  range('RING SPEED', 'ringSpeed', 0, 220),
]
