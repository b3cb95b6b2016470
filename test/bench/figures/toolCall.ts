/*
 * Compares calling a tool through the application's stored connection with calling it through the
 * MCP library's client alone. Both talk to the same server, which runs in a worker thread, and
 * both send the same key. Each side connects once or keeps its own modules loaded, and a round
 * then takes the mean of 100 calls.
 */
import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { emptyHome, type Home } from '../../home.ts'
import type { Figure } from '../figure.ts'
import { mainModules } from '../mainModules.ts'

/**
 * These types vanish at run time. The modules themselves have to come through `load`, which
 * redirects their import of electron.
 */
type Credentials = typeof import('../../../src/main/services/connections/credentials.ts')
type Secrets = typeof import('../../../src/main/services/connections/secrets.ts')
type Connection = typeof import('../../../src/main/services/connections/mcp/connection.ts')
type McpClient = typeof import('../../../src/main/services/connections/mcp/client.ts')

const CALLS = 100
/**
 * Must equal the key that mcpServer.ts admits.
 */
const KEY = 'Key-of-the-bench'

export default {
  name: 'A call of a connected MCP server’s tool, against one by the bare client',
  limit: 1.3,
  rounds: 61,
  async prepare() {
    const home = emptyHome()
    const server = new Worker(new URL('../mcpServer.ts', import.meta.url))
    // The worker posts its address once it listens. `once` gives the arguments of the event as an
    // array, hence the brackets.
    const [address]: string[] = await once(server, 'message')
    const application = await connectionIn(home, `${address}`)
    const bare = await bareClient(`${address}`)
    return {
      ours: () => timeOf(application.call),
      bare: () => timeOf(() => bare.callTool({ name: 'read' })),
      // Both clients close before the server's thread ends, so that neither loses its server while
      // still connected.
      async end() {
        await bare.close()
        await application.end()
        await server.terminate()
        home.remove()
      },
    }
  },
} satisfies Figure

/** Adds a connection as a user would have. Address and key are stored with the encrypted secrets. */
async function connectionIn(home: Home, mcpServerUrl: string) {
  const { load, end } = await mainModules(home)
  const { addPlatformCredential } = await load<Credentials>('connections/credentials.ts')
  const { setPlatformCredentialData } = await load<Secrets>('connections/secrets.ts')
  const { asUser } = await load<Connection>('connections/mcp/connection.ts')
  const { callTool, disconnectAll } = await load<McpClient>('connections/mcp/client.ts')
  const { id: credentialId } = addPlatformCredential({
    workspaceId: 'ws-default',
    platformId: 'custom_mcp',
    platformName: 'Custom MCP Server',
    platformIcon: '🤖',
    category: 'custom',
    authType: 'mcp',
    alias: 'Mine',
  })
  // The secrets are filed under the id that the credential has just received, so this can't come
  // first.
  setPlatformCredentialData(credentialId, { mcpServerUrl, mcpApiKey: KEY })
  return {
    // `asUser` passes the address and authorization on to the callback, so each call includes the
    // work of getting them.
    call: () =>
      asUser({ credentialId, productId: 'custom_mcp' }, (url, auth) => callTool(url, auth, 'read', {})),
    async end() {
      await disconnectAll()
      await end()
    },
  }
}

async function bareClient(address: string): Promise<Client> {
  const client = new Client({ name: 'bare', version: '1' })
  const requestInit = { headers: { authorization: `Bearer ${KEY}` } }
  await client.connect(new StreamableHTTPClientTransport(new URL(address), { requestInit }))
  return client
}

async function timeOf(call: () => Promise<unknown>): Promise<number> {
  const begin = performance.now()
  // One call after another: 100 calls in 250 ms give 2.5 ms.
  for (let i = 0; i < CALLS; i++) await call()
  return (performance.now() - begin) / CALLS
}
