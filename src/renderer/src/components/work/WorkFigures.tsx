import { StateGlyph } from '../../../shared/icons.tsx'
import { usePendingCount } from './approvals.ts'
import styles from './WorkFigures.module.css'
import { useWork } from './work.ts'

/** How much runs and how much waits for the user; nothing while there is none. */
export function WorkFigures() {
  const { running } = useWork()
  const waiting = usePendingCount()
  return (
    <>
      {running > 0 && (
        <span className={`caption ${styles.figure}`}>
          <StateGlyph state="running" />
          {running} running
        </span>
      )}
      {waiting > 0 && (
        <span className={`caption ${styles.figure}`}>
          <StateGlyph state="waiting" />
          {waiting} waiting
        </span>
      )}
    </>
  )
}
