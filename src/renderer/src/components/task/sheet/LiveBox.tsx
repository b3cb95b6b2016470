import { type ReactNode, useState } from 'react'
import styles from './TaskDetailPanel.module.css'

interface LiveBoxProps {
  readonly isStreaming: boolean
  /** At most, in pixels. */
  readonly height: number
  readonly children: ReactNode
}

/**
 * A text that scrolls by itself. One that has been growing here keeps its end in sight, until the user scrolls up
 * to read.
 */
export function LiveBox({ isStreaming, height, children }: LiveBoxProps) {
  const [hasGrown, setHasGrown] = useState(isStreaming)
  if (isStreaming && !hasGrown) setHasGrown(true)
  return (
    <div className={styles.box} style={{ maxHeight: height }} data-from-end={hasGrown || undefined}>
      <div>{children}</div>
    </div>
  )
}
