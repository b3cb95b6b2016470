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
  /** Whether the server speaks of the `Authorization` header. Not all that read it say so. */
  readonly hasReadHeader?: boolean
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
  const ask = (
    form: Readonly<Record<string, string>>,
    headers?: Readonly<Record<string, string>>,
  ): Promise<Partial<TokenAnswer> & Refusal> =>
    getJson<TokenAnswer>(endpoint, {
      service,
      body: new URLSearchParams(form).toString(),
      // Some services only send JSON if they are asked for it.
      headers: {
        'content-type': 'application/x-www-form-urlencoded',
        accept: 'application/json',
        ...headers,
      },
      // No redirect is followed, since the secrets would go along to the other host.
      redirect: 'manual',
    }).catch(refusalIn)

  let answer = await ask(fields)
  const { client_id = '', client_secret, ...others } = fields
  if (answer.error === 'invalid_client' && client_secret) {
    // Some servers read these two in the header alone. One that doesn't look there only misses them now: its first answer
    // says more.
    const second = await ask(others, { authorization: basic(client_id, client_secret) }).catch(unlessRefused)
    const isMissed = ['invalid_client', 'invalid_request'].includes(second.error ?? '')
    if (!isMissed || second.hasReadHeader) answer = second
  }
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

/**
 * Servers should decode both parts, but not all do. So only those characters are encoded that would be read as others, or
 * that can't be sent.
 */
function basic(id: string, secret: string): string {
  const [user, password] = [id, secret].map(part => encodeURI(part).replace(/[+:]/g, encodeURIComponent))
  const encoded = btoa(`${user}:${password}`)
  // Some servers repeat what they refuse.
  hideSecret(encoded)
  return `Basic ${encoded}`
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
      if (typeof refusal.error === 'string' && !isTheirs) {
        return { ...refusal, hasReadHeader: error.headers?.has('www-authenticate') }
      }
    } catch {}
  }
  throw error
}

/**
 * A refusal that isn't worded as the standard has it: some servers fail with a mere 500 where they miss the client. What
 * passes by itself must not end a sign-in.
 */
function unlessRefused(error: unknown): Refusal {
  const status = error instanceof HttpError ? error.status : null
  if (status && status <= 500 && status !== 429) return { error: 'invalid_request' }
  throw error
}
