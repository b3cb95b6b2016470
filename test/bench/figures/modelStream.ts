import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { emptyHome, type Home } from '../../home.ts'
import type { Figure } from '../figure.ts'
import { mainModules } from '../mainModules.ts'

const PIECES = 5000
const messages = [{ role: 'user', content: 'Hello' }] as const

export default {
  name: 'A model’s answer of 5,000 pieces through adapter and failover, against a bare loop',
  limit: 1.6,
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

/** Loads the functions with which the application asks a model. */
async function failoverIn(home: Home, baseUrl: string) {
  const { load, end } = await mainModules(home)
  const { callWithFailover } =
    await load<typeof import('../../../src/main/models/asking/index.ts')>('asking/index.ts')
  const { setProviders } =
    await load<typeof import('../../../src/main/models/asking/testing.ts')>('asking/testing.ts')
  setProviders({ vendor: 'openai', baseUrl })
  return { ask: () => callWithFailover('text', { messages }, { agent: null }), end }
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
  let text = ''
  for await (const piece of answer) text += piece
  const time = performance.now() - begin
  const words = text.trim().split(' ').length
  if (words !== PIECES) throw new Error(`${words} words arrived`)
  return time
}
