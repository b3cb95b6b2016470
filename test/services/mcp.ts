import { randomUUID } from 'node:crypto'
import {
  createMcpHandler,
  ProtocolError,
  ProtocolErrorCode,
  Server,
  WebStandardStreamableHTTPServerTransport,
} from '@modelcontextprotocol/server'
import { authorizationServer } from './mcpSignIn.ts'
import { serve } from './serve.ts'

export interface Tool {
  readonly name: string
  readonly readOnly?: boolean
  /** Whether it can delete or overwrite something, as the server says. */
  readonly destructive?: boolean
  readonly description?: string
  readonly inputSchema?: object
  /** The scope that the tool needs, if "tools" isn't enough. */
  readonly scope?: string
  /** `report` tells the client how far it has come. */
  readonly run?: (
    args: Readonly<Record<string, unknown>>,
    report: (progress: number) => Promise<void>,
  ) => object | Promise<object>
}

interface Message {
  readonly params?: { readonly name?: string }
}

const TOOLS_A_PAGE = 2

/**
 * What a tool returns, as servers send it that are written with Python's official library: as texts, of a list one for each
 * entry, and again as data, which is under `result` unless it is a record.
 */
export function asPython(returned: unknown): object {
  const isRecord = typeof returned === 'object' && returned !== null && !Array.isArray(returned)
  const texts = [returned ?? []]
    .flat()
    .map(each => (typeof each === 'string' ? each : JSON.stringify(each, null, 2)))
  return {
    content: texts.map(text => ({ type: 'text', text })),
    structuredContent: isRecord ? returned : { result: returned },
  }
}

/**
 * An MCP server with a sign-in. It uses the official library for servers, so it also refuses what that refuses. Its tools
 * may change meanwhile.
 */
export async function startMcp(tools: readonly Tool[]) {
  let url = ''
  const now = {
    /**
     * Who may use the server: those who have signed in, those with this key, or anybody. Only the first of these has a
     * sign-in. A key can have some of the scopes alone.
     */
    admits: 'signed in' as 'signed in' | 'anybody' | { readonly key: string; readonly scopes?: string[] },
    /** Whether it speaks only the newer way, without a greeting and sessions. */
    isNewer: false,
    /** Whether the token has to be a part of the address, as in /u/TOKEN/mcp. */
    readsAddress: false,
    /** Whether a refusal says where the metadata for the sign-in is. */
    namesMetadata: true,
    /** The status with which a token that isn't known any more is refused, if no sign-in is asked for then. */
    forgets: undefined as 401 | 500 | undefined,
    /** If given, this answers every request. */
    answers: undefined as (() => Response | Promise<Response>) | undefined,
  }
  const resource = () => (now.readsAddress ? url : `${url}/mcp`)
  const signIn = authorizationServer(() => url, resource)
  const sessions = new Map<string, WebStandardStreamableHTTPServerTransport>()
  /** The names of the tools that have run. */
  const ran: string[] = []

  const newer = createMcpHandler(newServer, { legacy: 'reject' })

  const metadata = () => `${url}/.well-known/oauth-protected-resource${now.readsAddress ? '' : '/mcp'}`

  url = await serve(async request => {
    if (request.url === metadata() && now.admits === 'signed in') {
      return Response.json({
        resource: resource(),
        authorization_servers: [signIn.issuer()],
        scopes_supported: ['tools'],
      })
    }
    const answer = signIn.answer(request)
    if (answer) return answer
    if (!request.url.endsWith('/mcp')) return new Response('Not found', { status: 404 })
    if (now.answers) return now.answers()
    return (await refusalOf(request)) ?? (now.isNewer ? newer.fetch(request) : inSession(request))
  })

  async function refusalOf(request: Request): Promise<Response | null> {
    if (now.admits === 'anybody') return null
    const [, inAddress] = /\/u\/([^/]+)\//.exec(request.url) ?? []
    const inHeader = request.headers.get('authorization')?.replace('Bearer ', '')
    const token = (now.readsAddress ? inAddress : inHeader) ?? ''
    const { admits } = now
    if (admits !== 'signed in' && admits.key !== token) return new Response('Unauthorized', { status: 401 })
    const grant = admits === 'signed in' ? signIn.grantOf(token) : admits
    if (!grant && token && now.forgets) {
      return Response.json({ error: 'server_error' }, { status: now.forgets })
    }
    if (!grant) return challenge(401, 'invalid_token')
    const message = (request.method === 'POST' ? await request.clone().json() : {}) as Message
    const scope = message.params?.name && tools.find(({ name }) => name === message.params?.name)?.scope
    return scope && grant.scopes && !grant.scopes.includes(scope)
      ? challenge(403, 'insufficient_scope', scope)
      : null
  }

  function challenge(status: number, error: string, scope = 'tools'): Response {
    const place = now.namesMetadata ? `, resource_metadata="${metadata()}"` : ''
    return new Response('bad request: missing required Authorization header', {
      status,
      headers: { 'www-authenticate': `Bearer error="${error}", scope="${scope}"${place}` },
    })
  }

  async function inSession(request: Request): Promise<Response> {
    const id = request.headers.get('mcp-session-id')
    const known = id ? sessions.get(id) : await openSession()
    if (known) return known.handleRequest(request)
    const error = { code: -32001, message: 'Session not found' }
    return Response.json({ jsonrpc: '2.0', error, id: null }, { status: 404 })
  }

  async function openSession(): Promise<WebStandardStreamableHTTPServerTransport> {
    const transport = new WebStandardStreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: id => void sessions.set(id, transport),
      onsessionclosed: id => void sessions.delete(id),
    })
    await newServer().connect(transport)
    return transport
  }

  function newServer(): Server {
    const server = new Server({ name: 'fake', version: '1' }, { capabilities: { tools: {} } })
    server.setRequestHandler('tools/list', ({ params }) => page(Number(params?.cursor ?? 0)))
    server.setRequestHandler('tools/call', async ({ params }, { mcpReq }) => {
      const { progressToken = '' } = mcpReq._meta ?? {}
      const report = (progress: number) =>
        mcpReq.notify({ method: 'notifications/progress', params: { progressToken, progress } })
      const tool = tools.find(({ name }) => name === params.name)
      if (!tool) throw new ProtocolError(ProtocolErrorCode.InvalidParams, `Unknown tool: ${params.name}`)
      ran.push(tool.name)
      return {
        content: [{ type: 'text', text: 'done' }],
        ...(await tool.run?.(params.arguments ?? {}, report)),
      }
    })
    return server
  }

  function page(from: number) {
    if (!(from < tools.length)) throw new ProtocolError(ProtocolErrorCode.InvalidParams, 'Invalid cursor')
    const to = from + TOOLS_A_PAGE
    return {
      tools: tools.slice(from, to).map(({ name, readOnly, destructive, description, inputSchema }) => ({
        name,
        description: description ?? `Does ${name}`,
        inputSchema: { type: 'object' as const, ...inputSchema },
        ...((readOnly ?? destructive) !== undefined && {
          annotations: { readOnlyHint: readOnly, destructiveHint: destructive },
        }),
      })),
      ...(to < tools.length && { nextCursor: String(to) }),
    }
  }

  return {
    now,
    signIn,
    sessions,
    ran,
    /** The server's address, as users enter it. */
    address: `${url}/mcp`,
    /** The address with a token in it. */
    addressWith: (token: string) => `${url}/u/${token}/mcp`,
  }
}
