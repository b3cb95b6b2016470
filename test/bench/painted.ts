/*
 * Starts an application, waits for its window's first paint and quits it again, also after a
 * failure. The home folder stays, as it belongs to the caller.
 */
import { type Options, startApp } from '../app.ts'

/** Milliseconds from starting an application until its window shows something. */
export async function paintedAfter(options: Options): Promise<number> {
  const begin = Date.now()
  const app = await startApp({ ...options, undisturbed: 2000 })
  try {
    const { page } = await app.window()
    // Until the first paint there is no such entry, and the undefined result keeps the wait going.
    const painted = await page.waitForFunction(() => {
      const [paint] = performance.getEntriesByName('first-paint')
      return paint && performance.timeOrigin + paint.startTime
    })
    return ((await painted.jsonValue()) ?? 0) - begin
  } finally {
    await app.quit()
  }
}
