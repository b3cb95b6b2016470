/** Colours that views get as a property. They are plain values, since views add digits for their opacity. */
export const C = {
  bg: '#080A0F',
  panel: '#0C1016',
  panel2: '#121720',
  card: '#121720',
  card2: '#1A212C',
  border: 'rgba(255,255,255,.06)',
  border2: 'rgba(255,255,255,.10)',
  borderL: 'rgba(255,255,255,.10)',
  text: '#E8EAF0',
  textD: '#A9B3C0',
  textDD: '#8491A1',
  textM: '#8491A1',
  slate: '#8491A1',
  accent: '#00E5FF',
  cyan: '#00E5FF',
  blue: '#00E5FF',
  amber: '#F59E0B',
  orange: '#F59E0B',
  red: '#FF3D00',
  crimson: '#FF3D00',
  green: '#00E676',
  purple: '#B388FF',
} as const

export type Palette = Readonly<Record<keyof typeof C, string>>

/** The palette of the settings, where blue is a neutral colour. Elsewhere it means a running task. */
export const settingsPalette: Palette = { ...C, blue: '#4A9EFF' }
