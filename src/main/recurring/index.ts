import { getAppPref, setAppPref } from '../storage/index.ts'

const LOOK_MS = 60_000

interface Recurring {
  /** Under which the time of the last run is kept. */
  readonly name: string
  readonly periodMs: number
  /** While it rests, a run that falls due waits. */
  readonly rests: () => boolean
  readonly run: () => void | Promise<void>
  /** What the log says before an error. */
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
    // A clock that was set back must not put it off for as long.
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
