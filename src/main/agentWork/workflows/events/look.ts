import type { PlatformCredential, Workflow } from '../../../../contract/index.ts'
import { CONNECTION_CLOSED } from '../../../../contract/notices.ts'
import { ExplainedError, forUser, messageOf } from '../../../frame/errors/index.ts'
import { HttpError } from '../../../frame/http/index.ts'
import { broadcastToRenderer } from '../../../frame/messages/index.ts'
import { notifyWithoutWindow } from '../../../frame/notifications/index.ts'
import { isAccessRefused, updatePlatformValidity } from '../../../services/connections/index.ts'
import { noteOutcomeOfLook } from '../store/triggers.ts'

/** After this many failures in a row, the rest of the account has to wait for the next look. */
const PATIENCE = 2

/** Without network, nothing can be said about a service. */
const isWithoutAnswer = (error: unknown): boolean =>
  error instanceof HttpError ? error.status === null : error instanceof Error && isWithoutAnswer(error.cause)

export type Look = ReturnType<typeof lookAt>

/** Looks at everything that is watched in an account. If one part fails, the others go on. */
export function lookAt({ id: credId, isValid }: PlatformCredential) {
  /** What the user should know, in sentences. */
  const problems: string[] = []
  let refusal: string | undefined
  let hasAnswered = false
  let inVain = 0
  let why = ''

  return {
    problems,
    /**
     * Reads one part for these workflows, or only prepares that. Answers whether it has worked. `read` answers false where it had
     * nothing to ask for. What a named server refuses (not `isOwn`) says nothing of the account.
     */
    async attempt(
      what: string,
      watching: readonly Workflow[],
      read: () => Promise<unknown>,
      { isWhole = true, isOwn = true } = {},
    ): Promise<boolean> {
      const concerned = watching.map(({ id }) => id)
      if (inVain >= PATIENCE) {
        noteOutcomeOfLook(concerned, why, false)
        return false
      }
      try {
        hasAnswered = (await read()) !== false || hasAnswered
        inVain = 0
        if (isWhole) noteOutcomeOfLook(concerned)
        return true
      } catch (error) {
        console.warn(`[EventPoller] ${what}: ${messageOf(error)}`)
        const reason = error instanceof ExplainedError ? error.sentence : forUser(error, 'event poller')
        problems.push(reason)
        if (isOwn && isAccessRefused(error)) refusal ??= reason
        const isReached = !isWithoutAnswer(error)
        inVain = isReached ? 0 : inVain + 1
        why = reason
        noteOutcomeOfLook(concerned, reason, isReached)
        return false
      }
    },
    /** Notes why something isn't looked at. */
    skip(why: string, watching: readonly Workflow[]): void {
      console.log(`[EventPoller] ${why}`)
      problems.push(why)
      noteOutcomeOfLook(
        watching.map(({ id }) => id),
        why,
      )
    },
    /** Ends the look. The connection only counts as invalid if its access was refused. */
    end(): void {
      if (refusal && !hasAnswered) {
        updatePlatformValidity(credId, false)
        broadcastToRenderer('platform:validityChanged', { credId, isValid: false, error: refusal })
        if (isValid !== false) notifyWithoutWindow({ title: CONNECTION_CLOSED, body: refusal })
      } else if (hasAnswered && !isValid) {
        updatePlatformValidity(credId, true)
        broadcastToRenderer('platform:validityChanged', { credId, isValid: true })
      }
    },
  }
}
