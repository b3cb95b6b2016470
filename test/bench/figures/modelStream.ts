import { resolve } from 'node:path'
import { createServer } from 'vite'
import { emptyHome, type Home } from '../../home.ts'
import { startVendors, type Vendor } from '../../vendors/index.ts'
import type { Figure } from '../figure.ts'

const CHUNKS = 5000
const messages = [{ role: 'user', content: 'Hello' }] as const

export default {
  name: 'A model’s answer of 5,000 chunks through adapter and failover, against a bare loop',
  limit: 1.3,
  rounds: 120,
  async prepare() {
    const home = emptyHome()
    const vendors = await startVendors()
    vendors.lmstudio.always({ text: Array(CHUNKS).fill('word ') })
    const application = await failoverIn(home, vendors.lmstudio)
    return {
      ours: () => timed(application.ask),
      bare: () => timed(() => readBare(`${vendors.lmstudio.baseUrl}/chat/completions`)),
      async end() {
        await application.end()
        vendors.stop()
        home.remove()
      },
    }
  },
} satisfies Figure

/** The application's own way to a model, in this process and with a home folder of its own. */
async function failoverIn(home: Home, { baseUrl }: Vendor) {
  const server = await createServer({
    configFile: false,
    logLevel: 'error',
    server: { middlewareMode: true, ws: false, watch: null },
    resolve: { alias: { electron: resolve('test/electron.ts') } },
  })
  const load = (subsystem: string) => server.ssrLoadModule(resolve('src/main', subsystem, 'index.ts'))
  const before = { ...process.env }
  Object.assign(process.env, home.environment)
  const { runMigrations } = (await load('storage')) as typeof import('../../../src/main/storage/index.ts')
  const { addProvider } = (await load('providers')) as typeof import('../../../src/main/providers/index.ts')
  const models = (await load('models')) as typeof import('../../../src/main/models/index.ts')
  process.env = before

  runMigrations()
  addProvider({ vendor: 'lmstudio', name: 'Local', type: 'local', baseUrl, defaultModel: 'm', enabled: true })
  models.providerRegistry.loadFromStorage()
  return {
    end: () => server.close(),
    async ask(): Promise<number> {
      let length = 0
      for await (const text of models.callWithFailover('text', { messages })) length += text.length
      return length
    },
  }
}

async function readBare(address: string): Promise<number> {
  const { body } = await fetch(address, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ model: 'm', max_tokens: 1000, messages, stream: true }),
  })
  const decoder = new TextDecoder()
  let length = 0
  let rest = ''
  for await (const bytes of body ?? []) {
    const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) {
      if (line.startsWith('data: {'))
        length += JSON.parse(line.slice(6)).choices[0].delta.content?.length ?? 0
    }
  }
  return length
}

async function timed(read: () => Promise<number>): Promise<number> {
  const begin = performance.now()
  const length = await read()
  if (length !== CHUNKS * 'word '.length) throw new Error(`Only ${length} characters arrived`)
  return performance.now() - begin
}
