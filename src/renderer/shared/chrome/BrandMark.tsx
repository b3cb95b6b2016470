/*
 * Draws the brand mark, a ring around a sphere, with the name beside it unless only the icon is
 * wanted.
 */
import { useId } from 'react'
import styles from './BrandMark.module.css'

interface BrandMarkProps {
  /** Title-bar scale. */
  compact?: boolean
  /** Without the name beside it. */
  iconOnly?: boolean
}

export function BrandMark({ compact = false, iconOnly = false }: BrandMarkProps) {
  // Ids of gradients hold for the whole page. With fixed ones, a second mark would refer to the
  // gradients of the first and could lose its colours when that one goes.
  const id = useId()
  const ring = `brand-ring-gradient-${id}`
  const sphere = `brand-sphere-gradient-${id}`
  // The drawing is 64 units wide and scales with this: the ring's stroke of 5 units is about 3.1
  // pixels wide at 40, and 1.7 at 22.
  const size = compact ? 22 : 40

  // A screen reader gets the whole as one image with this label, also without the visible name. So
  // the name's two parts aren't read separately.
  return (
    <span
      className={compact ? `${styles.mark} ${styles.compact}` : styles.mark}
      role="img"
      aria-label="DuvevOV"
    >
      <svg width={size} height={size} viewBox="0 0 64 64" aria-hidden="true">
        <defs>
          <linearGradient id={ring} x1="0" y1="0" x2="1" y2="1">
            <stop offset="0%" stopColor="#00E5FF" />
            <stop offset="100%" stopColor="#ffffff" />
          </linearGradient>
          <radialGradient id={sphere} cx="35%" cy="35%" r="65%">
            <stop offset="0%" stopColor="#eafeff" />
            <stop offset="45%" stopColor="#00E5FF" />
            <stop offset="100%" stopColor="#00707a" />
          </radialGradient>
        </defs>
        <circle cx="32" cy="32" r="27" fill="none" stroke={`url(#${ring})`} strokeWidth="5" />
        <circle cx="32" cy="32" r="9" fill={`url(#${sphere})`} />
      </svg>
      {!iconOnly && (
        <span className={styles.name}>
          <span>DUVEV</span>
          <span className={styles.accent}>OV</span>
        </span>
      )}
    </span>
  )
}
