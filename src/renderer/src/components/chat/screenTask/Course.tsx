import { grouped } from '../../../lib/wording.ts'
import styles from './CuTaskCard.module.css'
import { Feed } from './Feed.tsx'
import { cacheShare, Figures } from './Figures.tsx'
import type { Run } from './runs.ts'
import { Checkpoint, Pause } from './Waiting.tsx'

interface CourseProps {
  /** Undefined for a task that is only about to start. */
  run: Run | undefined
  targetApp: string
  onStop(): Promise<void>
}

/** What a task on the screen does and waits for, and how it ended. */
export function Course({ run, targetApp, onStop }: CourseProps) {
  return (
    <>
      {(!run?.end || run.progress) && <Figures run={run} onStop={onStop} />}
      {run?.isAsking && (
        <p className={`second ${styles.asking}`}>Asks you about its next step, beside {targetApp}.</p>
      )}
      {run?.progress?.waitsFor && !run.end && (
        <p className={`second ${styles.asking}`}>
          {run.progress.waitsFor}. It is asked again, and the task goes on by itself.
        </p>
      )}
      {run?.checkpoint && <Checkpoint at={run.checkpoint} onStop={onStop} />}
      {run && run.feed.length > 0 && <Feed steps={run.feed} />}
      {run?.pause && <Pause after={run.pause} onStop={onStop} />}
      {run?.end && <Ending end={run.end} />}
    </>
  )
}

/** What came of a task, and what it has used. Why one couldn't begin stands below its card. */
function Ending({ end }: { end: NonNullable<Run['end']> }) {
  const { state, detail, expectationResult, cost } = end
  if (!cost) return null
  return (
    <div className={styles.ending} data-state={state}>
      <p className={styles.notice}>
        <strong className="caption">{state}</strong>
        {expectationResult && ` · expectation: ${expectationResult}`} — {detail}
      </p>
      <p className="second">
        cost: {cost.iterations} iters · uncached input {grouped(cost.tokensIn)} · cache-read{' '}
        {grouped(cost.cacheRead)} · cache-write {grouped(cost.cacheCreation)} ({cacheShare(cost) ?? 0}% cache)
        · output {grouped(cost.tokensOut)}
      </p>
    </div>
  )
}
