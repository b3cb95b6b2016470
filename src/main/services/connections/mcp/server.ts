import {
  Client,
  type ClientOptions,
  type FetchLike,
  ProtocolError,
  SdkError,
  SdkErrorCode,
  StreamableHTTPClientTransport,
  specTypeSchemas,
} from '@modelcontextprotocol/client'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { HttpError, refusal, sendRequest, untilTrusting } from '../../../frame/http/index.ts'
import type { McpAuth } from './client.ts'
import { NotTaken, OAuthRequiredError, Refused, wantsMoreScope } from './failures.ts'

export type McpServer = Awaited<ReturnType<typeof openServer>>

const CONNECT_LIMIT_MS = 30_000
/** The longest time for any request. Most have shorter limits. */
const LONGEST_MS = 180_000

const UNKNOWN_METHOD = -32601
const UNKNOWN_VERSION = -32022
const MISSING_HEADER = -32020

/**
 * Opens a connection to a server. The library for the protocol is large, so this file is loaded only when it is needed.
 */
export async function openServer(address: URL, auth: McpAuth) {
  const { host } = address
  await untilTrusting(address.href)

  const open = (options?: ClientOptions) => {
    transport = new StreamableHTTPClientTransport(address, { fetch: speaking(address, auth) })
    client = new Client({ name: 'duvevov', version: __APP_VERSION__ }, options)
    return client.connect(transport)
  }
  let transport: StreamableHTTPClientTransport
  let client: Client
  let isLate = false
  const limit = setTimeout(() => {
    isLate = true
    void transport.close()
  }, CONNECT_LIMIT_MS)
  try {
    await open().catch(error => {
      // Servers of the newer kind know no greeting and no session: to them, each request stands by itself.
      if (![UNKNOWN_VERSION, UNKNOWN_METHOD].includes(codeOf(error))) throw error
      return open({ versionNegotiation: { mode: { pin: '2026-07-28' } } })
    })
  } catch (error) {
    throw isLate ? silent(host, CONNECT_LIMIT_MS, error) : refusedAtOnce(explained(error, host), address)
  } finally {
    clearTimeout(limit)
  }

  return {
    /** Sends a request, and gives the server's answer unchanged. */
    async request(
      method: string,
      params: Readonly<Record<string, unknown>>,
      timeout: number,
      signal?: AbortSignal,
    ): Promise<Readonly<Record<string, unknown>>> {
      const options = {
        timeout,
        signal,
        // Whoever says how far it has come is given time anew.
        onprogress: () => {},
        resetTimeoutOnProgress: true,
      }
      try {
        return await client
          .request({ method, params }, specTypeSchemas.Result, options)
          .catch(async error => {
            if (codeOf(error) !== MISSING_HEADER || client.getProtocolEra() !== 'modern') throw error
            // The tool wants some of its fields in headers, too. Which ones stands in its description.
            const { tools } = await client.listTools({}, options)
            const { name, inputSchema } = tools.find(tool => tool.name === params.name) ?? {}
            if (!name || !inputSchema) throw error
            return client.callTool({ ...params, name }, { ...options, toolDefinition: { name, inputSchema } })
          })
      } catch (error) {
        signal?.throwIfAborted()
        const isLate = error instanceof SdkError && error.code === SdkErrorCode.RequestTimeout
        throw isLate ? silent(host, timeout, error) : explained(error, host)
      }
    },

    /** Ends the connection and tells the server, which would otherwise keep the session. */
    async end(): Promise<void> {
      const limit = setTimeout(() => void client.close(), 5000)
      await transport.terminateSession().catch(() => {})
      clearTimeout(limit)
      await client.close()
    },
  }
}

/** The protocol's own number for a refusal. Servers send some of them as an answer, others with a status. */
function codeOf(refused: unknown): number {
  if (refused instanceof ProtocolError) return refused.code
  return Number(refused instanceof HttpError && /"code":\s*(-\d+)/.exec(refused.body)?.[1])
}

/** Sends the library's messages, and reads from a refusal what the library would leave out. */
function speaking(server: URL, auth: McpAuth): FetchLike {
  return async (url, { method = 'GET', headers: given, body, signal, redirect } = {}) => {
    const headers = Object.fromEntries(new Headers(given))
    // The library would keep a stream open for messages that the server sends by itself. They aren't needed.
    if (method === 'GET' && !headers['last-event-id']) return new Response(null, { status: 405 })
    if (auth.type === 'bearer') headers.authorization = `Bearer ${auth.token}`
    const answer = await sendRequest(String(url), {
      service: server.host,
      method,
      headers,
      body,
      signal: signal ?? undefined,
      redirect: redirect === 'manual' ? redirect : 'follow',
      timeoutMs: LONGEST_MS,
    })
    if (method !== 'POST' || answer.status < 400) return answer
    throw await refusalOf(server, auth, answer, 'mcp-session-id' in headers)
  }
}

/**
 * What servers say if they don't recognise the user. Those that know users by their address have no other way to say
 * it.
 */
const UNKNOWN_USER = /invalid[_ ]token|invalid_url_pattern|unauthorized|unauthenticated/i

async function refusalOf(server: URL, auth: McpAuth, answer: Response, hasSession: boolean): Promise<Error> {
  const { status, headers } = answer
  const challenge = headers.get('www-authenticate') ?? ''
  const body = await answer.text()
  const refused = refusal(server.href, status, body)
  const isUnknown = auth.type === 'url-embedded' && (status === 401 || UNKNOWN_USER.test(body))
  if (isUnknown || (status === 401 && /\bbearer\b/i.test(challenge)) || wantsMoreScope(challenge)) {
    return new OAuthRequiredError(server, challenge, { cause: refused })
  }
  const hasForgotten = status === 404 || (status === 400 && /session|not initialized/i.test(body))
  return hasSession && hasForgotten ? new NotTaken(refused.message) : refused
}

const silent = (host: string, ms: number, cause: unknown) =>
  new ExplainedError(`${host} did not answer within ${ms / 1000} seconds. Try again later.`, undefined, {
    cause,
  })

function explained(error: unknown, host: string): Error {
  if (error instanceof HttpError) {
    return error.wasSent ? error : new NotTaken(error.message, undefined, { cause: error })
  }
  if (error instanceof ExplainedError) return error
  // So the library passes on what we have thrown while it asks how a server speaks.
  if (error instanceof SdkError && error.cause instanceof ExplainedError) return explained(error.cause, host)
  if (error instanceof ProtocolError) {
    const reason = error.message.replace(/\.$/, '')
    return new Refused(`${host} refuses: ${reason}.`, undefined, { cause: error })
  }
  const sentence = `${host} doesn't answer as an MCP server does. Check the address.`
  return new ExplainedError(sentence, sentence, { cause: error })
}

/** Adds advice to a refusal, for a user who has just entered an address or a key. */
function refusedAtOnce(error: Error, { pathname }: URL): Error {
  const isTheirs = error instanceof HttpError && error.status !== null && error.status < 500
  if (!isTheirs || error.status === 429) return error
  const isOlder = /\/sse\/?$/.test(pathname) && [400, 404, 405].includes(error.status ?? 0)
  const advice = isOlder
    ? 'An address that ends in /sse belongs to an older way of speaking, which isn’t spoken here. The newer one often ends in /mcp.'
    : 'Check the address and the key.'
  return new ExplainedError(`${error.message} ${advice}`, undefined, { cause: error })
}
