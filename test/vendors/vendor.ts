import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { anthropicWire } from './anthropic.ts'
import { ollamaWire } from './ollama.ts'
import { openAIWire } from './openai.ts'
import type { Reply, Wire } from './reply.ts'
import { sendJson, sendStream } from './send.ts'

/** One request as it arrived. */
export interface Asked {
  readonly method: string
  /** Below the vendor's address, with its query. */
  readonly path: string
  readonly headers: IncomingHttpHeaders
  /** Parsed if it is JSON, else its bytes. */
  // biome-ignore lint/suspicious/noExplicitAny: a test reads what it expects to find
  readonly body: any
  /** When the client left before the answer's end, as `performance.now()` tells it. */
  leftAt?: number
  /** When the answer was complete. */
  answeredAt?: number
}

/** A text stands for a reply that says it. */
type Script = string | Reply | ((asked: Asked) => string | Reply)

export type Vendor = ReturnType<typeof vendorAt>

export function vendorAt(name: string, baseUrl: string) {
  const wire: Wire = name === 'anthropic' ? anthropicWire : name === 'ollama' ? ollamaWire : openAIWire
  const asked: Asked[] = []
  const queue: Script[] = []
  const routes = new Map<string, (asked: Asked) => Response | Promise<Response>>()
  let usual: Script = `Hello from ${name}.`
  let rightKey: string | undefined
  let models: readonly string[] = [`${name}-small`, `${name}-large`]

  async function serve(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', headers } = request
    const body = method === 'GET' ? undefined : read(await buffer(request))
    const one: Asked = { method, path, headers, body }
    asked.push(one)
    response.on('close', () => {
      if (response.writableFinished) one.answeredAt = performance.now()
      else one.leftAt = performance.now()
    })
    const route = [...routes].find(([end]) => path.split('?')[0]?.endsWith(end))?.[1]
    if (route) return forward(await route(one), response)
    if (!isOpen(path) && !hasRightKey(headers)) {
      return sendJson(response, 401, wire.refusal(401, 'Incorrect API key provided.'))
    }
    if (/\/(models|api\/tags)(\?|$)/.test(path)) return sendJson(response, 200, wire.models(models))
    if (path.endsWith('/auth/key')) return sendJson(response, 200, { data: { limit: 10, usage: 4 } })
    if (/\/(messages|chat\/completions|api\/chat)$/.test(path)) return answer(one, response)
    sendJson(response, 404, wire.refusal(404, `There is no ${path}.`))
  }

  async function answer(one: Asked, response: ServerResponse): Promise<void> {
    const script = queue.shift() ?? usual
    const made = typeof script === 'function' ? script(one) : script
    const reply = typeof made === 'string' ? { text: made } : made
    const { model, stream } = one.body
    if (reply.status)
      sendJson(response, reply.status, wire.refusal(reply.status, String(reply.text ?? 'No.')))
    else if (stream) await sendStream(response, wire, reply, model)
    else if (reply.ending === 'break') response.destroy()
    else if (reply.ending !== 'silence') sendJson(response, 200, wire.whole(reply, model))
  }

  /** This vendor shows its models to everyone. */
  const isOpen = (path: string) => name === 'openrouter' && path.endsWith('/models')

  const hasRightKey = ({ authorization, 'x-api-key': key }: IncomingHttpHeaders) =>
    rightKey === undefined || rightKey === (key ?? authorization?.replace('Bearer ', ''))

  return {
    /** What a provider's record holds as its address. */
    baseUrl,
    /** Every request so far. */
    asked,
    serve,
    /** Replies to the next requests for text, one each. */
    next: (...scripts: Script[]): void => void queue.push(...scripts),
    /** The reply whenever no other one is left. */
    always(script: Script): void {
      usual = script
    },
    /** Refuses every other key from now on. */
    accept(key: string): void {
      rightKey = key
    },
    offer(...ids: string[]): void {
      models = ids
    },
    /** Answers a path that ends like this one, before anything else does. */
    on(path: string, route: (asked: Asked) => Response | Promise<Response>): void {
      routes.set(path, route)
    },
  }
}

function read(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString())
  } catch {
    return body
  }
}

async function forward(answer: Response, response: ServerResponse): Promise<void> {
  response.writeHead(answer.status, Object.fromEntries(answer.headers))
  response.end(Buffer.from(await answer.arrayBuffer()))
}
