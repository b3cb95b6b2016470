import { app } from 'electron'
import { logToDisk } from '../storage/index.ts'

const PERIOD_MS = 30_000
const LIMIT_MB = 400
const inMb = (bytes: number) => Math.round(bytes / 1_048_576)

/** The line to log for this use of memory, or null while it is in order. */
function heapWarning({ heapUsed, rss }: { heapUsed: number; rss: number }): string | null {
  return inMb(heapUsed) > LIMIT_MB ? `[Memory] High: heap=${inMb(heapUsed)}MB rss=${inMb(rss)}MB` : null
}

export function startHeapWatch(): void {
  const timer = setInterval(() => {
    const warning = heapWarning(process.memoryUsage())
    if (!warning) return
    logToDisk(warning)
    console.warn(warning)
  }, PERIOD_MS)
  app.on('before-quit', () => clearInterval(timer))
}
