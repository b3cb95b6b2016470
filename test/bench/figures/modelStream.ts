import { once } from 'node:events'
import { resolve } from 'node:path'
import { Worker } from 'node:worker_threads'
import { createServer } from 'vite'
import { emptyHome, type Home } from '../../home.ts'
import type { Figure } from '../figure.ts'

const PIECES = 5000
const messages = [{ role: 'user', content: 'Hello' }] as const

export default {
  name: 'A model’s answer of 5,000 pieces through adapter and failover, against a bare loop',
  limit: 1.3,
  rounds: 51,
  async prepare() {
    const home = emptyHome()
    const vendor = new Worker(new URL('../streamingVendor.ts', import.meta.url))
    const [baseUrl]: string[] = await once(vendor, 'message')
    const application = await failoverIn(home, `${baseUrl}`)
    return {
      ours: () => timeOf(application.ask()),
      bare: () => timeOf(bareLoop(`${baseUrl}`)),
      async end() {
        await application.end()
        await vendor.terminate()
        home.remove()
      },
    }
  },
} satisfies Figure

/** The application's own way to a model, in this process and with a home folder of its own. */
async function failoverIn(home: Home, baseUrl: string) {
  const server = await createServer({
    configFile: false,
    logLevel: 'error',
    server: { middlewareMode: true, ws: false, watch: null },
    resolve: { alias: { electron: resolve('test/electron.ts') } },
  })
  const load = async <Module>(file: string) =>
    (await server.ssrLoadModule(resolve('src/main', file))) as Module
  const before = { ...process.env }
  Object.assign(process.env, home.environment)
  const { runMigrations } =
    await load<typeof import('../../../src/main/storage/index.ts')>('storage/index.ts')
  const { callWithFailover } =
    await load<typeof import('../../../src/main/models/index.ts')>('models/index.ts')
  const { setProviders } =
    await load<typeof import('../../../src/main/models/testing.ts')>('models/testing.ts')
  for (const name of Object.keys(home.environment)) {
    if (before[name] === undefined) delete process.env[name]
    else process.env[name] = before[name]
  }

  runMigrations()
  setProviders({ vendor: 'openai', baseUrl })
  return { ask: () => callWithFailover('text', { messages }), end: () => server.close() }
}

async function* bareLoop(baseUrl: string): AsyncGenerator<string> {
  const response = await fetch(`${baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: 'Bearer key' },
    body: JSON.stringify({ model: 'gpt-4o', messages, stream: true }),
  })
  let rest = ''
  for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    const lines = (rest + text).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) {
      if (!line.startsWith('data: {')) continue
      const content = JSON.parse(line.slice(6)).choices[0].delta.content
      if (content) yield content
    }
  }
}

async function timeOf(answer: AsyncIterable<string>): Promise<number> {
  const begin = performance.now()
  let pieces = 0
  for await (const _ of answer) pieces++
  if (pieces !== PIECES) throw new Error(`${pieces} pieces arrived`)
  return performance.now() - begin
}
