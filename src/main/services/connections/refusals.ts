import { setTimeout as sleep } from 'node:timers/promises'
import { HttpError, reasonIn } from '../../frame/http/index.ts'
import { NotTaken, OAuthRequiredError, Refused } from './mcp/failures.ts'
import { TokenRefused } from './oauth/tokens.ts'

/** Waits for an operation of a service. If that is refused, the error names the operation and the reason. */
export async function namingRefusal<T>(operation: string, answer: Promise<T>): Promise<T> {
  try {
    return await answer
  } catch (error) {
    if (!(error instanceof HttpError) || error.status === null) throw error
    const { status, body } = error
    throw new HttpError(`${operation} failed: ${reasonOfRefusal(error)}`, status, body, { cause: error })
  }
}

/** Why a service has refused, in its own words if they tell the user what to do. */
export function reasonOfRefusal({ status, body }: HttpError): string {
  const reason = reasonIn(body)
  if (status === 401) {
    return 'The service no longer accepts the sign-in. Renew the connection under Settings → Connections.'
  }
  if (/insufficient authentication scopes/i.test(reason)) {
    return 'The sign-in doesn’t include this. Sign in again under Settings → Connections, and allow it.'
  }
  const why = reason || `HTTP ${status}`
  return Number(status) >= 500 ? `${why}. Try again later.` : why
}

const PAUSE_MS = 15_000
/** For how long to wait when a service is asked too much. Google counts requests by the minute. */
const LONGEST_MS = 5 * PAUSE_MS

/**
 * Sends a request again if it came too soon. The service refuses those before it does anything. One of many requests can wait
 * for itself: what has waited in vain isn't waited for again around it. `isPatient`: whether to wait for the network, too, such
 * as after the computer has slept. It is told whether the request may have arrived before that went.
 */
export async function whenNotTooSoon<T>(
  request: () => Promise<T>,
  signal?: AbortSignal,
  isPatient: (wasSent: boolean) => boolean = () => false,
): Promise<T> {
  const end = performance.now() + LONGEST_MS
  for (;;) {
    try {
      return await request()
    } catch (error) {
      const isEarly = isTooSoon(error) || (isOffline(error) && isPatient(!isUnsent(error)))
      if (!isEarly || performance.now() >= end) throw error
      await sleep(PAUSE_MS, undefined, { signal })
    }
  }
}

const isTooSoon = (error: unknown): boolean =>
  error instanceof HttpError &&
  (error.status === 429 || (error.status === 403 && /rateLimitExceeded/i.test(error.body)))

/** An MCP server's failure has that of the request as its cause, or that of renewing its sign-in. */
const isUnsent = (error: unknown): boolean =>
  error instanceof HttpError
    ? error.status === null && !error.wasSent
    : error instanceof Error && isUnsent(error.cause)

const isOffline = (error: unknown): boolean =>
  error instanceof HttpError ? error.isOffline : error instanceof Error && isOffline(error.cause)

/**
 * Whether a failed request surely had no effect, since it was never sent or the service has refused it. After a fault
 * of the service, the mail may have gone out.
 */
export function isAnswered(error: unknown): boolean {
  if (isUnsent(error)) return true
  if (error instanceof HttpError) return error.status !== null && error.status < 500
  return [NotTaken, OAuthRequiredError, Refused].some(kind => error instanceof kind)
}

/** Whether only the user can mend this, by signing in again or with another key. */
export const isAccessRefused = (error: unknown): boolean =>
  error instanceof TokenRefused ||
  error instanceof OAuthRequiredError ||
  (error instanceof HttpError && error.status === 401)

/** Whether a service was out of reach, busy or had a fault of its own. That says nothing about who has asked. */
export const isOutOfService = (error: unknown): boolean =>
  error instanceof HttpError
    ? error.status === null || error.status >= 500 || isTooSoon(error)
    : error instanceof Error && isOutOfService(error.cause)
