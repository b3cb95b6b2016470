import type { Session } from '../browser/connection.ts'

const every = 15_000
const patience = 15_000

/**
 * Asks the page for an answer from time to time, and reports when it no longer responds or does again. A browser would
 * notice that at a click.
 */
export function watchResponses(session: Session, tell: (event: 'unresponsive' | 'responsive') => void): void {
  let isSilent = false

  async function ask(): Promise<void> {
    const alarm = setTimeout(() => {
      isSilent = true
      tell('unresponsive')
    }, patience)
    alarm.unref()
    try {
      await session.send('Runtime.evaluate', { expression: '0' })
    } finally {
      clearTimeout(alarm)
    }
    if (isSilent) tell('responsive')
    isSilent = false
    setTimeout(again, every).unref()
  }

  // Ends when the page does, since the question then isn't answered.
  const again = () => void ask().catch(() => {})
  setTimeout(again, every).unref()
}
