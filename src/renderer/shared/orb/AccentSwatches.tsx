/*
 * Draws one button for each accent colour and hands a press to the caller. It keeps no choice of
 * its own: a swatch looks pressed only once the caller passes its colour back as `chosen`.
 */
import type { CSSProperties } from 'react'
import type { AccentColor } from '../../../contract/index.ts'
import { ACCENT_SWATCHES } from '../../../contract/overlay.ts'
import { RegButton } from '../controls/RegButton.tsx'
import styles from './AccentSwatches.module.css'

/** What the accent colours are called, in their order. */
const NAMES = ['Cyan', 'Orange', 'Violet', 'Green']

interface AccentSwatchesProps {
  /** The ids of the swatches are this one and their colours. */
  regId: string
  surface: string
  chosen: AccentColor
  onChoose(color: AccentColor): unknown
}

/**
 * Names and colours are matched by index alone, so both lists must keep the same order and length.
 */
export function AccentSwatches({ regId, surface, chosen, onChoose }: AccentSwatchesProps) {
  return (
    <div className={styles.swatches}>
      {ACCENT_SWATCHES.map((color, index) => (
        <RegButton
          key={color}
          regId={`${regId}.${color}`}
          surface={surface}
          label={`Accent: ${NAMES[index]}`}
          title={color}
          className={styles.swatch}
          style={{ '--color': color } as CSSProperties}
          aria-pressed={color === chosen}
          onClick={() => onChoose(color)}
        />
      ))}
    </div>
  )
}
