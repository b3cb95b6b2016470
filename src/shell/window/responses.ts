import type { Session } from '../browser/connection.ts'

const every = 15_000
const patience = 15_000

/** Asks the page for a sign of life now and then, as a browser does when a click stays without effect. */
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

  // It ends with the page, which then leaves the question unanswered.
  const again = () => void ask().catch(() => {})
  setTimeout(again, every).unref()
}
