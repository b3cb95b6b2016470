import { AsyncLocalStorage } from 'node:async_hooks'

/** How many changes a piece of work may have made elsewhere: all that were sent and not refused. */
export interface SentChanges {
  count: number
}

const here = new AsyncLocalStorage<SentChanges>()

/** Does something, and counts in `sent` what it changes elsewhere. */
export const countingChanges = <T>(sent: SentChanges, work: () => T): T => here.run(sent, work)

/** Sends a request that can change something. `isUnsent` tells of a failure whether it never left. */
export async function sendChange(
  request: () => Promise<Response>,
  isUnsent: (error: unknown) => boolean,
): Promise<Response> {
  const sent = here.getStore() ?? { count: 0 }
  sent.count++
  try {
    const answer = await request()
    if (answer.status >= 400 && answer.status < 500) sent.count--
    return answer
  } catch (error) {
    if (isUnsent(error)) sent.count--
    throw error
  }
}

/** Takes the last of them back: the service has accepted it, and says that it has changed nothing. */
export function discountChange(): void {
  const sent = here.getStore()
  if (sent) sent.count--
}
