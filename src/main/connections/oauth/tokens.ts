import { ExplainedError, hideSecret } from '../../errors/index.ts'
import { getJson, HttpError } from '../../http/index.ts'

/** What a token endpoint grants. */
export interface TokenAnswer {
  readonly access_token: string
  /** Absent when the earlier one stays in use. Where there is one, the earlier one may have ended with this answer. */
  readonly refresh_token?: string
  readonly expires_in?: number
  /** Separated by blanks; absent when everything was granted that was asked for. */
  readonly scope?: string
}

interface Refusal {
  readonly error?: string
  readonly error_description?: string | null
}

/** The token endpoint has said no; asking again the same way is of no use. */
export class TokenRefused extends ExplainedError {
  override readonly name = 'TokenRefused'
}

/** What passes by itself. */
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
    // Some answer in another form unless they are asked for JSON.
    headers: { 'content-type': 'application/x-www-form-urlencoded', accept: 'application/json' },
    // The secrets must not go along to another host.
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

/** Its code, the reason in the service's own words, without which nobody could mend anything, and what to do. */
export function refusalInWords({ error = '', error_description }: Refusal): string {
  const [reason = ''] = (error_description ?? '').trim().split(/[\r\n]/)
  const known = [error, reason.slice(0, 300).replace(/\.$/, '')].filter(Boolean)
  return `${known.join(': ')}. ${ADVICE[error] ?? 'Try again.'}`
}

function refusalIn(error: unknown): Refusal {
  if (error instanceof HttpError) {
    try {
      const refusal: Refusal = JSON.parse(error.body)
      if (typeof refusal.error === 'string') return refusal
    } catch {}
  }
  throw error
}
