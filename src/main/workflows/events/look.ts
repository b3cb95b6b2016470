import type { PlatformCredential } from '../../../contract/index.ts'
import { isAccessRefused, updatePlatformValidity } from '../../connections/index.ts'
import { ExplainedError, forUser, messageOf } from '../../errors/index.ts'
import { HttpError } from '../../http/index.ts'
import { broadcastToRenderer } from '../../messages/index.ts'

/** After so many sources in a row that can't be reached, the others of the account have their turn the next time. */
const PATIENCE = 2

export type Look = ReturnType<typeof lookAt>

/** One look at the sources of an account. What goes wrong with one of them stays with it. */
export function lookAt({ id: credId, isValid }: PlatformCredential) {
  /** What the user should know, a sentence each. */
  const problems: string[] = []
  let refusal: string | undefined
  let hasAnswered = false
  let inVain = 0

  return {
    problems,
    /** Answers whether it went well. */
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
    /** Something that is not asked for, and why. */
    skip(why: string): void {
      console.log(`[EventPoller] ${why}`)
      problems.push(why)
    },
    /** Only the refusal of its access makes a connection invalid. */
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
