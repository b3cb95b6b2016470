import { StateGlyph } from '../../../shared/icons.tsx'
import { usePendingCount } from './approvals.ts'
import styles from './WorkFigures.module.css'
import { useWork } from './work.ts'

/** Shows how many tasks run and how many wait for the user, unless there are none. */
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
