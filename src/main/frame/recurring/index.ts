import { getAppPref, setAppPref } from '../storage/index.ts'

const LOOK_MS = 60_000

interface Recurring {
  /** The name under which the time of the last run is stored. */
  readonly name: string
  readonly periodMs: number
  /** While this is true, a run that is due waits. */
  readonly rests: () => boolean
  readonly run: () => void | Promise<void>
  /** The beginning of the log's line if a run fails. */
  readonly failed: string
}

/**
 * Runs something again and again, the first time after one period. What fell due while the application was closed or
 * the computer slept runs within a minute.
 */
export function repeat({ name, periodMs, rests, run, failed }: Recurring): void {
  const key = `last_run:${name}`
  let last = Date.parse(getAppPref(key) ?? '')
  const noteRun = () => {
    last = Date.now()
    setAppPref(key, new Date(last).toISOString())
  }
  if (Number.isNaN(last)) noteRun()

  let isRunning = false
  const look = async () => {
    const passed = Date.now() - last
    // Time that has passed can be negative, after the clock was set back. The run mustn't wait until the old time is
    // reached again.
    const isDue = passed >= periodMs || passed < 0
    if (isRunning || !isDue || rests()) return
    isRunning = true
    try {
      await run()
    } catch (error) {
      console.error(failed, error)
    } finally {
      isRunning = false
      noteRun()
    }
  }
  setInterval(look, LOOK_MS)
}
