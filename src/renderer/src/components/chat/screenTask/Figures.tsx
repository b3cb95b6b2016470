/*
 * Shows the running figures of a task and its STOP button, and works out the cache share that the
 * ending of a task shows as well. Without a run it says that the task is starting, and the button
 * appears once there is a run that hasn't ended.
 */
import type { CuTokens } from '../../../../../contract/index.ts'
import { RegButton } from '../../../../shared/index.ts'
import { grouped } from '../../../lib/wording.ts'
import styles from './CuTaskCard.module.css'
import type { Run } from './runs.ts'

/** How much of all that the model read came from its cache, as a percentage with one decimal. */
export function cacheShare({ cacheRead, cacheCreation, tokensIn }: CuTokens): number | null {
  const total = cacheRead + cacheCreation + tokensIn
  // Rounds to tenths of a percent: 2 read from the cache and 1 uncached give 666.7, then 667, then
  // 66.7. Nothing read gives null instead of a division by zero.
  return total > 0 ? Math.round((1000 * cacheRead) / total) / 10 : null
}

interface FiguresProps {
  run: Run | undefined
  onStop(): Promise<void>
}

/** How far a task has come, and the button that ends it. */
export function Figures({ run, onStop }: FiguresProps) {
  const { progress, feed = [], end, endsWithEscape } = run ?? {}
  // Undefined without progress and null without tokens, hence the check for a number below, which
  // still lets a share of 0 be shown.
  const share = progress && cacheShare(progress)
  return (
    <div className={styles.status}>
      <p className={`value ${styles.figures}`}>
        <span className={styles.iterations}>
          {run ? `iter ${progress?.iterations ?? feed.length}` : 'starting…'}
        </span>
        {progress && <span>{Math.round(progress.elapsedMs / 1000)}s</span>}
        {progress && (
          <span>
            in {grouped(progress.tokensIn)} · out {grouped(progress.tokensOut)}
          </span>
        )}
        {typeof share === 'number' && <span>cache {share.toFixed(1)}%</span>}
      </p>
      {endsWithEscape && <span className="value">Esc or</span>}
      {run && !end && (
        <RegButton regId="cuTask.stop" surface="cuTask" className="button destructive" onClick={onStop}>
          STOP
        </RegButton>
      )}
    </div>
  )
}
