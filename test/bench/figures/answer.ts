/*
 * Compares the time to stream one answer through the application's model code with a plain fetch
 * that splits the same kind of stream by hand. A vendor in a worker thread serves both sides. The
 * application's modules are loaded in this process without Electron, which a resolve hook
 * replaces, so the home's environment and the hook must be in place before the first dynamic
 * import.
 */
import { once } from 'node:events'
import { registerHooks } from 'node:module'
import { Worker } from 'node:worker_threads'
import { emptyHome } from '../../home.ts'
import type { Figure } from '../figure.ts'

export default {
  name: 'An answer of 5,000 pieces through adapter and failover, against a bare loop',
  limit: 1.3,
  rounds: 51,
  async prepare() {
    const home = emptyHome()
    Object.assign(process.env, home.environment)
    // In a thread of its own, the vendor doesn't take turns with the measured code on one event
    // loop. Its first message is its address.
    const vendor = new Worker(new URL('../streamingVendor.ts', import.meta.url))
    const [baseUrl]: string[] = await once(vendor, 'message')
    const ask = await callOurs(`${baseUrl}`)
    return {
      ours: () => timeOf(ask()),
      bare: () => timeOf(bareLoop(`${baseUrl}`)),
      async end() {
        await vendor.terminate()
        home.remove()
      },
    }
  },
} satisfies Figure

const messages = [{ role: 'user', content: 'Hello' }] as const

/** The subsystem by itself, without the application around it. */
async function callOurs(baseUrl: string) {
  const url = new URL('../../../src/shell/electron.ts', import.meta.url).href
  // Static imports would be resolved before this hook exists, so the application's modules are
  // imported dynamically below it.
  registerHooks({
    resolve: (name, context, next) =>
      name === 'electron' ? { url, shortCircuit: true, format: 'module-typescript' } : next(name, context),
  })
  await import('../../../src/main/storage/index.ts').then(storage => {
    storage.runMigrations()
    storage.initWorkspace()
  })
  const { setProviders } = await import('../../../src/main/models/testing.ts')
  const { callWithFailover } = await import('../../../src/main/models/index.ts')
  setProviders({ vendor: 'openai', baseUrl })
  return () => callWithFailover('text', { messages })
}

async function* bareLoop(baseUrl: string): AsyncGenerator<string> {
  const response = await fetch(`${baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: 'Bearer key' },
    body: JSON.stringify({ model: 'gpt-4o', messages, stream: true }),
  })
  let rest = ''
  for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    // A chunk can end in the middle of a line. The last piece is kept and put before the next
    // chunk; it is empty if the chunk ended with a line break.
    const lines = (rest + text).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) {
      // Skips blank lines and the closing "data: [DONE]", which isn't JSON.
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
  // A shortened answer would otherwise count as a fast one.
  if (pieces !== 5000) throw new Error(`${pieces} pieces arrived`)
  return performance.now() - begin
}
