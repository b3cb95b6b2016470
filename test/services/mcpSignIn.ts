import { createHash, randomUUID } from 'node:crypto'

interface Grant {
  readonly client: string
  readonly scopes: readonly string[]
  /** Whether a refresh token belongs to it. */
  readonly lasts: boolean
}

interface Code extends Grant {
  readonly challenge: string
  readonly redirectUri: string
}

interface Registration {
  readonly client_name?: string
  readonly redirect_uris?: readonly string[]
  readonly scope?: string
}

const SCOPES = ['tools', 'notes:write', 'offline_access']
const PATH = '/login/oauth'

/**
 * The server for signing in to an MCP server. Its address has a path. It gives a refresh token only to those who ask for
 * "offline_access" and for the user's consent. Each can be used once, and a second use ends the whole sign-in.
 */
export function authorizationServer(origin: () => string, resource: () => string) {
  const clients = new Map<string, { readonly secret?: string; readonly redirects: readonly string[] }>()
  const codes = new Map<string, Code>()
  const access = new Map<string, Grant>()
  const refresh = new Map<string, Grant>()
  const replaced = new Set<string>()
  const now = {
    /** Whether programs can register themselves. */
    registers: true,
    /** The id of the client that all programs get which register themselves. If absent, each gets its own. */
    shares: undefined as string | undefined,
    /** Whether the user refuses and goes back. */
    refuses: false,
    /**
     * Whether only administrators may consent, and have done so for everybody. Whoever is asked all the same reads that on
     * the page, and stays there.
     */
    isAdministered: false,
    /** Whether a client that registers itself gets the usual scopes alone. */
    isStrict: false,
    /** Whether each client gets a secret, and has to send it in the header. */
    readsHeader: false,
    /** How many seconds new access tokens are valid. */
    lives: 3600,
    /** An answer of the token endpoint in place of its own. With a promise, it waits. */
    answers: undefined as Promise<Response | undefined> | undefined,
  }
  /** The requests that the token endpoint has received. */
  const asked: Record<string, string>[] = []

  function withdraw(): void {
    access.clear()
    refresh.clear()
  }

  async function register(request: Request): Promise<Response> {
    const { client_name, redirect_uris = [], scope = '' } = (await request.json()) as Registration
    if (!client_name || !areKnown(scope)) return refused('invalid_client_metadata')
    const client_id = now.shares ?? randomUUID()
    const client_secret = now.readsHeader ? randomUUID() : undefined
    clients.set(client_id, { secret: client_secret, redirects: redirect_uris })
    return Response.json({ client_id, client_secret, client_name, redirect_uris }, { status: 201 })
  }

  /** Shows the consent page. If the program has made a mistake the page says so, and the browser never comes back. */
  function consent(page: URL): Response {
    const told = Object.fromEntries(page.searchParams)
    const { client_id = '', redirect_uri = '', state = '', scope = '', code_challenge = '' } = told
    if (!clients.get(client_id)?.redirects.includes(redirect_uri)) {
      return new Response('<h1>This application is not known here.</h1>', { status: 400 })
    }
    const back = (fields: Record<string, string>) =>
      Response.redirect(`${redirect_uri}?${new URLSearchParams({ ...fields, state })}`)
    if (told.code_challenge_method !== 'S256' || !code_challenge) {
      return back({ error: 'invalid_request', error_description: 'code_challenge required' })
    }
    if (told.resource !== resource()) return back({ error: 'invalid_target' })
    if (!areKnown(scope)) return back({ error: 'invalid_scope' })
    if (now.isStrict && scope.includes('offline_access')) return back({ error: 'invalid_scope' })
    if (now.refuses) return back({ error: 'access_denied' })
    if (now.isAdministered && told.prompt === 'consent') return new Response('<h1>Need admin approval</h1>')
    const code = `4/${randomUUID()}`
    const scopes = scope.split(' ')
    const isConsented = told.prompt === 'consent' || now.isAdministered
    const lasts = scopes.includes('offline_access') && isConsented
    codes.set(code, {
      client: client_id,
      scopes,
      lasts,
      challenge: code_challenge,
      redirectUri: redirect_uri,
    })
    return back({ code })
  }

  async function tokens(request: Request): Promise<Response> {
    const form = Object.fromEntries(new URLSearchParams(await request.text()))
    asked.push(form)
    const instead = await now.answers
    if (instead) return instead.clone()
    const { refresh_token = '' } = form
    const sent = now.readsHeader ? inHeader(request) : form
    if (!sent) return refused('invalid_client', 401, 'This client must authenticate with HTTP Basic.')
    const { client_id, client_secret } = sent
    if (!client_id) return new Response('client_id is missing', { status: 500 })
    const client = clients.get(client_id)
    if (!client || client.secret !== client_secret) {
      return now.readsHeader
        ? refused('invalid_client', 401, `Wrong: ${request.headers.get('authorization')}`, {
            'www-authenticate': 'Basic',
          })
        : refused('invalid_client', 401)
    }
    if (form.resource !== resource()) return refused('invalid_target')
    if (form.grant_type === 'authorization_code') return exchanged({ ...form, client_id })
    const grant = refresh.get(refresh_token)
    if (replaced.has(refresh_token)) withdraw()
    if (grant?.client !== client_id) return refused('invalid_grant')
    refresh.delete(refresh_token)
    replaced.add(refresh_token)
    return granted(grant)
  }

  function exchanged({ code = '', code_verifier = '', redirect_uri, client_id }: Record<string, string>) {
    const grant = codes.get(code)
    codes.delete(code)
    const challenge = createHash('sha256').update(code_verifier).digest('base64url')
    const isGood = grant?.challenge === challenge && grant.redirectUri === redirect_uri
    return isGood && grant.client === client_id ? granted(grant) : refused('invalid_grant')
  }

  function granted(grant: Grant): Response {
    const access_token = `access_${randomUUID()}`
    const refresh_token = grant.lasts ? `refresh_${randomUUID()}` : undefined
    access.set(access_token, grant)
    setTimeout(() => access.delete(access_token), now.lives * 1000).unref()
    if (refresh_token) refresh.set(refresh_token, grant)
    const scope = grant.scopes.join(' ')
    return Response.json({ access_token, refresh_token, expires_in: now.lives, token_type: 'Bearer', scope })
  }

  const metadata = () => ({
    issuer: `${origin()}${PATH}`,
    authorization_endpoint: `${origin()}${PATH}/authorize`,
    token_endpoint: `${origin()}${PATH}/access_token`,
    scopes_supported: SCOPES,
    ...(now.registers && { registration_endpoint: `${origin()}${PATH}/register` }),
  })

  return {
    now,
    asked,
    issuer: () => `${origin()}${PATH}`,
    withdraw,
    /** Ends all access tokens, but not the refresh tokens. */
    expire: () => access.clear(),
    /** Adds a client that the user has registered by hand. */
    enter(id: string, secret: string, redirect: string): void {
      clients.set(id, { secret, redirects: [redirect] })
    },
    grantOf: (token: string): Grant | undefined => access.get(token),
    /** Answers a request; null if the address isn't one of this server's. */
    answer(request: Request): Response | Promise<Response> | null {
      const page = new URL(request.url)
      if (page.pathname === `/.well-known/oauth-authorization-server${PATH}`) return Response.json(metadata())
      if (page.pathname === `${PATH}/register` && now.registers) return register(request)
      if (page.pathname === `${PATH}/authorize`) return consent(page)
      return page.pathname === `${PATH}/access_token` ? tokens(request) : null
    },
  }
}

const areKnown = (scope: string) => scope.split(' ').every(each => !each || SCOPES.includes(each))

/** Reads the header for "Basic" as the standard for OAuth has it: both parts are encoded as in a form. */
function inHeader({ headers }: Request): Record<string, string> | undefined {
  const [, encoded] = /^Basic (.+)$/.exec(headers.get('authorization') ?? '') ?? []
  if (!encoded) return undefined
  const [client_id = '', client_secret = ''] = atob(encoded)
    .split(':')
    .map(part => decodeURIComponent(part.replaceAll('+', ' ')))
  return { client_id, client_secret }
}

const refused = (error: string, status = 400, error_description?: string, headers?: Record<string, string>) =>
  Response.json({ error, error_description }, { status, headers })
