import styles from './CuTaskCard.module.css'
import { Ending } from './Ending.tsx'
import { Feed } from './Feed.tsx'
import { Figures } from './Figures.tsx'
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
