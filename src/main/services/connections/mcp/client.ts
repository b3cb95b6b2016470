import type { MCPTool } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { NotTaken, Refused } from './failures.ts'
import type { McpServer } from './server.ts'
import { type McpToolResult, withoutFiles } from './toolResult.ts'

/** How a server recognises the user: by a token, or by something in its own address. */
export type McpAuth = { readonly type: 'bearer'; readonly token: string } | { readonly type: 'url-embedded' }

interface Connection {
  readonly server: Promise<McpServer>
  tools?: MCPTool[]
  listedAt: number
  /** The number of requests under way. */
  uses: number
  usedAt: number
}

const LIST_LIMIT_MS = 30_000
const CALL_LIMIT_MS = 120_000
const IDLE_MS = 600_000
/** How long a list of tools counts. Servers get new ones, and few say so. */
const LISTED_MS = 60_000

/** The open connections, by address and token. */
const connections = new Map<string, Connection>()

/** Opens a new connection and asks the server for its tools, even if they are known. */
export function connectAndVerify(url: URL, auth: McpAuth): Promise<MCPTool[]> {
  void forget(keyOf(url, auth))
  return listTools(url, auth)
}

/** The tools of a server. It is asked only once a minute. */
export function listTools(url: URL, auth: McpAuth): Promise<MCPTool[]> {
  return ask(url, auth, async (server, connection) => {
    if (connection.tools && Date.now() - connection.listedAt < LISTED_MS) return connection.tools
    connection.tools = await readTools(server)
    connection.listedAt = Date.now()
    return connection.tools
  })
}

export function callTool(
  url: URL,
  auth: McpAuth,
  name: string,
  args: Readonly<Record<string, unknown>>,
  signal?: AbortSignal,
): Promise<McpToolResult> {
  return ask(url, auth, async server => {
    const result = await server.request('tools/call', { name, arguments: args }, CALL_LIMIT_MS, signal)
    const { content = [], structuredContent, isError } = withoutFiles(result as Partial<McpToolResult>)
    return { content, structuredContent, isError: Boolean(isError) }
  })
}

/**
 * Ends the connections that nobody uses, before the application ends. The others stay: cut off, a change that a server
 * is making would look as if it had been refused.
 */
export async function disconnectAll(): Promise<void> {
  await Promise.all([...connections.keys()].map(forget))
}

type Request<T> = (server: McpServer, connection: Connection) => Promise<T>

/**
 * Sends a request. After a failure it is sent again only if the first surely had no effect, such as when the server has
 * restarted.
 */
async function ask<T>(url: URL, auth: McpAuth, request: Request<T>): Promise<T> {
  try {
    return await askOnce(url, auth, request)
  } catch (error) {
    if (!(error instanceof NotTaken)) throw error
    return askOnce(url, auth, request)
  }
}

async function askOnce<T>(url: URL, auth: McpAuth, request: Request<T>): Promise<T> {
  const key = keyOf(url, auth)
  const connection = connections.get(key) ?? connect(key, url, auth)
  const isCurrent = () => connections.get(key) === connection
  connection.uses++
  try {
    return await request(await connection.server, connection)
  } catch (error) {
    if (!(error instanceof Refused) && isCurrent()) connections.delete(key)
    throw error
  } finally {
    connection.uses--
    connection.usedAt = Date.now()
    if (connection.uses === 0 && !isCurrent()) void end(connection)
  }
}

/**
 * Opens a connection, and closes those that nobody uses any more. Each new token opens another, so they would add up.
 */
function connect(key: string, url: URL, auth: McpAuth): Connection {
  for (const [other, { uses, usedAt }] of connections) {
    if (uses === 0 && Date.now() - usedAt > IDLE_MS) void forget(other)
  }
  const connection = { server: open(url, auth), listedAt: 0, uses: 0, usedAt: Date.now() }
  connections.set(key, connection)
  // One that is only starting can refuse the greeting, and is asked anew the next time.
  connection.server.catch(() => connections.get(key) === connection && connections.delete(key))
  return connection
}

async function open(url: URL, auth: McpAuth): Promise<McpServer> {
  const { openServer } = await import('./server.ts')
  return openServer(url, auth)
}

/** Takes no more requests for a connection, and ends it after those that are under way. */
async function forget(key: string): Promise<void> {
  const connection = connections.get(key)
  connections.delete(key)
  if (connection?.uses === 0) await end(connection)
}

const end = ({ server }: Connection): Promise<void> =>
  server.then(
    opened => opened.end(),
    () => {},
  )

const keyOf = ({ href }: URL, auth: McpAuth): string =>
  auth.type === 'bearer' ? `${href}\0${auth.token}` : href

async function readTools(server: McpServer): Promise<MCPTool[]> {
  const begun = Date.now()
  const tools: MCPTool[] = []
  let cursor: unknown
  do {
    if (Date.now() - begun > LIST_LIMIT_MS) {
      throw new ExplainedError('The server comes to no end with the list of its tools. Try again later.')
    }
    const page = await server.request('tools/list', cursor ? { cursor } : {}, LIST_LIMIT_MS)
    if (Array.isArray(page.tools)) tools.push(...page.tools.flatMap(toolOf))
    cursor = page.nextCursor
  } while (cursor)
  return tools
}

/**
 * A tool as its server describes it. A faulty description is left out or repaired, so that the other tools can still be
 * used.
 */
function toolOf({ name, description, inputSchema, annotations }: Partial<MCPTool>): MCPTool[] {
  if (!name) return []
  return [
    {
      name,
      description: description ?? '',
      inputSchema: inputSchema ?? { type: 'object' },
      ...(annotations && { annotations }),
    },
  ]
}
