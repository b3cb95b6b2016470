import type { PlatformCredential } from '../../../../contract/index.ts'
import { ExplainedError, forUser, messageOf } from '../../../frame/errors/index.ts'
import { HttpError } from '../../../frame/http/index.ts'
import { broadcastToRenderer } from '../../../frame/messages/index.ts'
import { isAccessRefused, updatePlatformValidity } from '../../../services/connections/index.ts'

/** After this many failures in a row, the rest of the account has to wait for the next look. */
const PATIENCE = 2

export type Look = ReturnType<typeof lookAt>

/** Looks at everything that is watched in an account. If one part fails, the others go on. */
export function lookAt({ id: credId, isValid }: PlatformCredential) {
  /** What the user should know, in sentences. */
  const problems: string[] = []
  let refusal: string | undefined
  let hasAnswered = false
  let inVain = 0

  return {
    problems,
    /** Reads one part. Answers whether that has worked. */
    async attempt(what: string, read: () => Promise<void>): Promise<boolean> {
      if (inVain >= PATIENCE) return false
      try {
        await read()
        hasAnswered = true
        inVain = 0
        return true
      } catch (error) {
        console.warn(`[EventPoller] ${what}: ${messageOf(error)}`)
        const reason = error instanceof ExplainedError ? error.sentence : forUser(error, 'event poller')
        problems.push(reason)
        if (isAccessRefused(error)) refusal ??= reason
        inVain = error instanceof HttpError && error.status === null ? inVain + 1 : 0
        return false
      }
    },
    /** Notes why something isn't looked at. */
    skip(why: string): void {
      console.log(`[EventPoller] ${why}`)
      problems.push(why)
    },
    /** Ends the look. The connection only counts as invalid if its access was refused. */
    end(): void {
      if (refusal && !hasAnswered) {
        updatePlatformValidity(credId, false)
        broadcastToRenderer('platform:validityChanged', { credId, isValid: false, error: refusal })
      } else if (hasAnswered && !isValid) {
        updatePlatformValidity(credId, true)
        broadcastToRenderer('platform:validityChanged', { credId, isValid: true })
      }
    },
  }
}
