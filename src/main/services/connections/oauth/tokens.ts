import { ExplainedError, hideSecret } from '../../../frame/errors/index.ts'
import { getJson, HttpError } from '../../../frame/http/index.ts'

/** The answer of a token endpoint. */
export interface TokenAnswer {
  readonly access_token: string
  /**
   * The next refresh token. If it is there, the old one may no longer work; if it is absent, the old one stays in use.
   */
  readonly refresh_token?: string
  readonly expires_in?: number
  /** What was granted, separated by blanks. If it is absent, everything was granted. */
  readonly scope?: string
}

interface Refusal {
  readonly error?: string
  readonly error_description?: string | null
}

/** The token endpoint has refused. Sending the same again wouldn't help. */
export class TokenRefused extends ExplainedError {
  override readonly name = 'TokenRefused'
}

/** Errors that pass by themselves. */
const PASSING = ['temporarily_unavailable', 'server_error', 'slow_down']

/** Exchanges a code, or a refresh token, for new tokens. `service` is what the user calls the other side. */
export async function requestTokens(
  endpoint: string,
  service: string,
  fields: Readonly<Record<string, string>>,
): Promise<TokenAnswer> {
  const answer: Partial<TokenAnswer> & Refusal = await getJson<TokenAnswer>(endpoint, {
    service,
    body: new URLSearchParams(fields).toString(),
    // Some services only send JSON if they are asked for it.
    headers: { 'content-type': 'application/x-www-form-urlencoded', accept: 'application/json' },
    // No redirect is followed, since the secrets would go along to the other host.
    redirect: 'manual',
  }).catch(refusalIn)
  if (answer.error) {
    const reason = refusalInWords(answer)
    throw PASSING.includes(answer.error) ? new ExplainedError(reason) : new TokenRefused(reason)
  }
  const { access_token, refresh_token } = answer
  if (!access_token) throw new ExplainedError(`${service} sent no access token. Try again later.`)
  hideSecret(access_token)
  if (refresh_token) hideSecret(refresh_token)
  return { ...answer, access_token }
}

/** When the access token ends, as an ISO time. */
export const expiryOf = ({ expires_in }: TokenAnswer): string =>
  new Date(Date.now() + (Number(expires_in) || 3600) * 1000).toISOString()

const CHECK_CLIENT = 'Check the client id and secret, and try again.'
const ALLOW = 'Try again and allow access.'

const ADVICE: Readonly<Record<string, string>> = {
  access_denied: ALLOW,
  consent_required: ALLOW,
  invalid_client: CHECK_CLIENT,
  unauthorized_client: CHECK_CLIENT,
  invalid_grant: 'Sign in again under Settings → Connections.',
}

/** A refusal as a sentence: its code, the reason in the service's own words, and what the user can do. */
export function refusalInWords({ error = '', error_description }: Refusal): string {
  const [reason = ''] = (error_description ?? '').trim().split(/[\r\n]/)
  const known = [error, reason.slice(0, 300).replace(/\.$/, '')].filter(Boolean)
  return `${known.join(': ')}. ${ADVICE[error] ?? 'Try again.'}`
}

function refusalIn(error: unknown): Refusal {
  if (error instanceof HttpError) {
    try {
      const refusal: Refusal = JSON.parse(error.body)
      // After a fault of its own, the service still knows the sign-in, unless it says that this is the fault.
      const isTheirs = Number(error.status) >= 500 && refusal.error !== 'invalid_grant'
      if (typeof refusal.error === 'string' && !isTheirs) return refusal
    } catch {}
  }
  throw error
}
