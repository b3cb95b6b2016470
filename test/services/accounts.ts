import { createHash, randomUUID } from 'node:crypto'

export interface Account {
  readonly email: string
  readonly name: string
}

/** What a token allows, and for whom. */
export interface Grant {
  readonly account: Account
  readonly scopes: readonly string[]
}

interface Code extends Grant {
  readonly challenge: string
  readonly redirectUri: string
}

/** The vendor's refusals, in its own words. */
export interface Refusals {
  readonly noSecret: Refusal
  readonly wrongSecret: Refusal
  readonly badCode: Refusal
  readonly deadToken: Refusal
}
type Refusal = readonly [status: number, error: string, description: string]

interface Vendor {
  readonly refusals: Refusals
  /** Whether a refresh also gives a new refresh token. */
  readonly renews: boolean
  /** The name of a scope in the vendor's answer. */
  readonly named: (scope: string) => string
  /** Whether the account that the browser is signed in to is taken without a question, unless the request wants one. */
  readonly takesSilently?: boolean
}

export const CLIENT = { id: 'own-client-id', secret: 'own-client-secret-1234' }

/**
 * The sign-in of a vendor, with a consent page and an endpoint for tokens. `now` sets what the user does on the page.
 */
export function signInAt({ refusals, renews, named, takesSilently }: Vendor) {
  let signedIn: Account | undefined
  const codes = new Map<string, Code>()
  const access = new Map<string, Grant>()
  const refresh = new Map<string, Grant>()
  const now = {
    account: { email: 'ann@example.org', name: 'Ann Vale' } as Account,
    /** Whether the user refuses and goes back. */
    refuses: false,
    /** The user doesn't agree to scopes that contain one of these words. */
    unticks: [] as string[],
    /** How many seconds new access tokens are valid. */
    lives: 3600,
    /** An answer of the token endpoint in place of its own. With a promise, it waits. */
    answers: Promise.resolve(undefined) as Promise<Response | undefined>,
  }
  /** The requests that the token endpoint has received. */
  const asked: Record<string, string>[] = []

  /**
   * Shows the consent page. If there is a mistake in the address the page says so, and the browser never comes back.
   */
  function consent(page: URL): Response {
    const told = Object.fromEntries(page.searchParams)
    const { redirect_uri = '', state = '', scope = '', code_challenge = '' } = told
    if (told.client_id !== CLIENT.id || !redirect_uri.startsWith('http://localhost:')) {
      return new Response('<h1>Error 400: redirect_uri_mismatch</h1>', { status: 400 })
    }
    const back = new URL(redirect_uri)
    back.searchParams.set('state', state)
    if (now.refuses) back.searchParams.set('error', 'access_denied')
    else {
      const code = `4/${randomUUID()}`
      const scopes = scope.split(' ').filter(each => !now.unticks.some(word => each.includes(word)))
      const isAsked = !takesSilently || told.prompt || told.login_hint
      const account = (!isAsked && signedIn) || now.account
      signedIn = account
      codes.set(code, { account, scopes, challenge: code_challenge, redirectUri: redirect_uri })
      back.searchParams.set('code', code)
    }
    return Response.redirect(back)
  }

  async function tokens(request: Request): Promise<Response> {
    const form = Object.fromEntries(new URLSearchParams(await request.text()))
    asked.push(form)
    const instead = await now.answers
    if (instead) return instead.clone()
    if (!form.client_secret) return refused(refusals.noSecret)
    if (form.client_id !== CLIENT.id || form.client_secret !== CLIENT.secret) {
      return refused(refusals.wrongSecret)
    }
    return form.grant_type === 'refresh_token' ? refreshed(form) : exchanged(form)
  }

  function exchanged({ code = '', code_verifier = '', redirect_uri }: Record<string, string>): Response {
    const grant = codes.get(code)
    codes.delete(code)
    const challenge = createHash('sha256').update(code_verifier).digest('base64url')
    if (!grant || grant.challenge !== challenge || grant.redirectUri !== redirect_uri) {
      return refused(refusals.badCode)
    }
    return granted(grant, true)
  }

  function refreshed({ refresh_token = '' }: Record<string, string>): Response {
    const grant = refresh.get(refresh_token)
    return grant ? granted(grant, renews) : refused(refusals.deadToken)
  }

  function granted(grant: Grant, withRefresh: boolean): Response {
    const access_token = `access-${randomUUID()}`
    const refresh_token = `refresh-${randomUUID()}`
    access.set(access_token, grant)
    setTimeout(() => access.delete(access_token), now.lives * 1000).unref()
    if (withRefresh) refresh.set(refresh_token, grant)
    return Response.json({
      access_token,
      token_type: 'Bearer',
      expires_in: now.lives,
      scope: grant.scopes.map(named).reverse().join(' '),
      ...(withRefresh && { refresh_token }),
    })
  }

  return {
    now,
    asked,
    consent,
    tokens,
    /** What the token of a request allows; undefined if it has ended. */
    grantOf: ({ headers }: Request): Grant | undefined =>
      access.get((headers.get('authorization') ?? '').replace('Bearer ', '')),
    /** Gives an access token without a sign-in, for tests of what it allows. */
    issue(scopes: readonly string[]): string {
      const token = `access-${randomUUID()}`
      access.set(token, { account: now.account, scopes })
      return token
    },
    /** Ends all tokens, as users can do in their account. */
    withdraw(): void {
      access.clear()
      refresh.clear()
    },
  }
}

const refused = ([status, error, error_description]: Refusal) =>
  Response.json({ error, error_description }, { status })
