import type { CSSProperties, ReactNode } from 'react'
import styles from './InPieces.module.css'

/**
 * How many rows make a piece: few enough to be drawn when one of them is in sight, and enough that the browser has few
 * pieces to watch.
 */
const PIECE = 12

interface InPiecesProps {
  /** Says how high a row is. */
  className?: string
  /** The rows of a long list. */
  children: readonly ReactNode[]
}

/**
 * The browser lays out and draws only the pieces in sight, and still the chief, the keyboard and screen readers reach
 * every row. `--row` is how high one is at least.
 */
export function InPieces({ className = '', children }: InPiecesProps) {
  const pieces: ReactNode[] = []
  for (let at = 0; at < children.length; at += PIECE) {
    const rows = children.slice(at, at + PIECE)
    pieces.push(
      <div
        key={at}
        className={`${styles.piece} ${className}`}
        style={{ '--rows': rows.length } as CSSProperties}
      >
        {rows}
      </div>,
    )
  }
  return pieces
}
