import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { scripted } from '../scripted.ts'
import { anthropicWire } from './anthropic.ts'
import { isOnScreen, refusalOnScreen } from './computerUse.ts'
import { findModel, listed, type Model, modelOf, type Offer, offersOf, shown } from './models.ts'
import { ollamaWire } from './ollama.ts'
import { openAIWire } from './openai.ts'
import {
  beyondPlan,
  costOf,
  errorBody,
  invalid,
  type Plan,
  type Refusal,
  refusalOf,
  tokensOf,
  wrongKey,
} from './refusals.ts'
import { type Reply, type Wire, withinLimit } from './reply.ts'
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

/** All that a vendor answers by itself, below its provider's address; a model can be asked for by its id. */
const ENDPOINT = /^(?:\/v1)?\/(models|auth\/key|messages|chat\/completions|api\/\w+)(?:\/([^/]+))?$/

/** A request that a model answers. */
const CHAT = Symbol('chat')

/** What Kaelo asks a model about its reply, and about what the user's words want. */
const HAS_CLAIMED = /^Does your reply (say|only)/
const ON_WISH =
  /The user’s latest message: “([\s\S]*?)”\n[\s\S]*?(?:\nThe action: ([\s\S]*?)\n)?(?:The user wants this action\. )?Does (?:its text|the user’s latest message) (order|want|turn|say yes|name)[^\n]*YES or NO\.$/

/** Those that ask for no key. */
const OPEN = ['ollama', 'lmstudio', 'custom']

/** A text stands for a reply that says it. */
type Script = string | Reply | ((asked: Asked) => string | Reply)

export type Vendor = ReturnType<typeof vendorAt>

export function vendorAt(name: string, baseUrl: string) {
  const wire: Wire = name === 'anthropic' ? anthropicWire : name === 'ollama' ? ollamaWire : openAIWire
  const base = new URL(baseUrl).pathname.slice(1 + name.length).replace(/\/$/, '')
  const asked: Asked[] = []
  const judged: Asked[] = []
  let claims = (_reply: string): boolean | 'YES' => false
  let refuses = (_message: string, _action: string): boolean => false
  let orders = (_action: string): boolean => false
  let agrees = (message: string, action: string, _verb: string): boolean => !refuses(message, action)
  const queue = scripted<Script>()
  const screenQueue = scripted<Script>()
  let reported = 0
  const routes = new Map<string, (asked: Asked) => Response | Promise<Response>>()
  let usual: Script = `Hello from ${name}.`
  let rightKey: string | undefined
  let wait = (_cost: number): number => 0
  let waitForTokens = wait
  let models: readonly Model[] = offersOf(name).map(modelOf)
  let plan: Plan = {}

  async function serve(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', headers } = request
    const given = method === 'GET' ? Buffer.of() : await buffer(request)
    const body = method === 'GET' ? undefined : read(given)
    const one: Asked = { method, path, headers, body }
    if (judgementOn(body) === undefined) asked.push(one)
    else judged.push(one)
    response.on('close', () => {
      if (response.writableFinished) one.answeredAt = performance.now()
      else one.leftAt = performance.now()
    })
    const route = [...routes].find(([end]) => path.split('?')[0]?.endsWith(end))?.[1]
    if (route) return forward(await route(one), response)
    if (hasHalfSign(given)) return sendJson(response, 400, errorBody(name, HALF_SIGN))
    const told = tell(one)
    if (told === CHAT) return answer(one, response)
    const [status, content] = told
    sendJson(response, status, content)
  }

  /** The answer to all that isn't a request for text, and to one that the real vendor would refuse. */
  function tell({
    method,
    path,
    headers,
    body,
  }: Asked): typeof CHAT | readonly [status: number, body: unknown] {
    const refuse = (refusal: Refusal) => [refusal[0], errorBody(name, refusal)] as const
    const [whole = ''] = path.split('?')
    if (name === 'lmstudio' && whole === '/api/v1/models') return [200, { models: models.map(listed) }]
    const [, end = '', id] = (whole.startsWith(base) && ENDPOINT.exec(whole.slice(base.length))) || []
    if (!end || (end === 'models' && name === 'perplexity')) {
      // One of them answers all other paths as if all were well.
      return name === 'lmstudio'
        ? [200, { error: `Unexpected endpoint or method. (${method} ${path})` }]
        : refuse([404, 'not_found', `There is no ${path}.`])
    }
    // This vendor shows its models to everyone.
    if (!(name === 'openrouter' && end === 'models') && !hasRightKey(headers)) return refuse(wrongKey(name))
    if (end === 'auth/key') return [200, { data: { limit: 10, usage: 4 } }]
    if (end === 'api/show' || id) {
      const model = findModel(models, id ?? body.model)
      return model
        ? [200, { id, ...shown(model) }]
        : refuse([404, 'not_found', `model '${id ?? body.model}' not found`])
    }
    if (end === 'models' || end === 'api/tags') {
      const all = wire.models(models)
      return [200, name === 'together' ? (all as { data: unknown }).data : all]
    }
    const refusal =
      refusalOf(name, body, models) ??
      beyondPlan(plan, body) ??
      (name === 'anthropic' ? refusalOnScreen(body, headers) : null)
    return refusal ? refuse(refusal) : CHAT
  }

  async function answer(one: Asked, response: ServerResponse): Promise<void> {
    const ms = wait(1) || (plan.tokens ? waitForTokens(costOf(one.body)) : 0)
    if (ms > 0) {
      response.setHeader('retry-after-ms', ms).setHeader('retry-after', Math.ceil(ms / 1000))
      return sendJson(response, 429, errorBody(name, [429, '', 'Too many requests.']))
    }
    const script = judgementOn(one.body) ?? (isOnScreen(one.body) ? screenQueue : queue).shift() ?? usual
    const made = typeof script === 'function' ? script(one) : script
    const { model, stream, stream_options: asks, max_tokens, max_completion_tokens, options } = one.body
    const limit = max_tokens ?? max_completion_tokens ?? options?.num_predict
    const given = withinLimit(typeof made === 'string' ? { text: made } : made, limit)
    // One of them refuses to be asked, and tells anyway.
    const isSilent = wire === openAIWire && stream && !asks?.include_usage && name !== 'mistral'
    const reply = isSilent ? { ...given, usage: undefined } : given
    if (reply.usage && !reply.status && !reply.ending) reported += reply.usage.input + reply.usage.output
    const failure = failureAtWork(one.body, reply)
    if (failure && name === 'groq' && !reply.text) {
      sendJson(response, 400, failure)
    } else if (failure && !stream) {
      sendJson(response, reply.ending ? 500 : name === 'openrouter' ? 200 : 400, failure)
    } else if (failure) {
      const [before, text] = wire.stream({ ...reply, tool: undefined }, model)
      const told = JSON.stringify(failure)
      const event = name === 'ollama' ? `${told}\n` : `event: error\ndata: ${told}\n\n`
      const said = name === 'groq' || reply.ending ? text : []
      const end = { ...reply, ending: undefined }
      await sendStream(response, { ...wire, stream: () => [before, said, [event]] }, end, model)
    } else if (reply.status) {
      sendJson(response, reply.status, errorBody(name, [reply.status, '', String(reply.text ?? 'No.')]))
    } else if (stream) {
      await sendStream(response, wire, reply, model)
    } else if (reply.ending === 'break') {
      response.destroy()
    } else if (reply.ending !== 'silence') {
      await reply.until
      sendJson(response, 200, wire.whole(reply, model))
    }
  }

  /** What some of them tell only once the model is at work. Then it comes with success, or in a stream that has begun. */
  function failureAtWork(
    { model, tools, ...body }: Asked['body'],
    { tool, status = 200, text = 'No.', ending }: Reply,
  ): object | undefined {
    if (ending === 'unreadable') return name === 'ollama' ? { error: 'EOF' } : UNREADABLE
    if (name === 'openrouter' && status >= 500) {
      return errorBody(name, [status, '', String(text)]) as object
    }
    if (name === 'groq' && tool && !tools) {
      return {
        error: {
          message: 'Tool choice is none, but model called a tool',
          type: 'invalid_request_error',
          code: 'tool_use_failed',
          failed_generation: JSON.stringify({ name: tool.name, arguments: tool.input }),
        },
      }
    }
    const asked = findModel(models, model)
    if (name !== 'lmstudio' || !asked) return undefined
    models = models.map(each => (each === asked ? { ...each, onDemand: false } : each))
    return tokensOf(body) > asked.context
      ? {
          error: {
            message:
              'The number of tokens to keep from the initial prompt is greater than the context length. Try to load the model with a larger context length, or provide a shorter input',
          },
        }
      : undefined
  }

  function judgementOn(body: Asked['body']): 'YES' | 'NO' | undefined {
    const question = body?.messages?.at?.(-1)
    // One of them takes a message in pieces.
    const text = [question?.content].flat().at(-1)
    const [, message, action = '', verb = ''] = ON_WISH.exec(text?.text ?? text) ?? []
    if (message !== undefined) {
      if (verb === 'order') return orders(action) ? 'YES' : 'NO'
      return (verb === 'turn' ? refuses : agrees)(message, action, verb) ? 'YES' : 'NO'
    }
    const [, claim] = HAS_CLAIMED.exec(question?.content) ?? []
    if (!claim) return undefined
    const said = claims(String(body.messages.at(-2).content))
    return said === 'YES' || said === (claim === 'say') ? 'YES' : 'NO'
  }

  function hasRightKey({ authorization, 'x-api-key': key = authorization }: IncomingHttpHeaders): boolean {
    const sent = String(key ?? '').replace('Bearer ', '')
    return rightKey === undefined ? sent !== '' || OPEN.includes(name) : sent === rightKey
  }

  return {
    /** What a provider's record holds as its address. */
    baseUrl,
    /** Every request so far, but for those below. */
    asked,
    /** Those that ask the model whether its reply speaks of a deed, or the user's asks for one. */
    judged,
    /** Of which replies it says so. Until this is told, of none. With 'YES' it says yes to everything. */
    claim(of: typeof claims): void {
      claims = of
    },
    /** Which messages of the user it takes for a wish for an action. Until this is told, all that don't refuse it. */
    agree(of: typeof agrees): void {
      agrees = of
    },
    /** The same for messages that it takes for a refusal. Until this is told, none. */
    refuse(of: typeof refuses): void {
      refuses = of
    },
    /** In which actions' texts it finds something that the user hasn't said. Until this is told, in none. */
    findOrders(of: typeof orders): void {
      orders = of
    },
    /** The tokens that it has reported as used. */
    reported: () => reported,
    serve,
    /** Replies to the next requests for text, one each. */
    next: (...scripts: Script[]): void => void queue.push(...scripts),
    /** The same for the turns of tasks on the screen. */
    nextOnScreen: (...scripts: Script[]): void => void screenQueue.push(...scripts),
    /** The reply whenever no other one is left. */
    always(script: Script): void {
      usual = script
    },
    /** Refuses every other key from now on. */
    accept(key: string): void {
      rightKey = key
    },
    /** What the user's account may do from now on. */
    limit(to: Plan): void {
      plan = to
      waitForTokens = to.tokens ? allowance(to.tokens, to.minuteMs) : () => 0
    },
    /** Takes so many requests for text in a minute, or in what is called one, and refuses the others. */
    allow(requests: number, minuteMs = 60_000): void {
      wait = allowance(requests, minuteMs)
    },
    /** Has these models and no others from now on. */
    offer(...offers: Offer[]): void {
      models = offers.map(modelOf)
    },
    /** Answers a path that ends like this one, before anything else does. */
    on(path: string, route: (asked: Asked) => Response | Promise<Response>): void {
      routes.set(path, route)
    },
  }
}

/** What llama.cpp says of an answer that it can't read, and whatever is built on it. */
const UNREADABLE = {
  error: {
    code: 500,
    message: 'The model produced output that does not match the expected peg-native format',
    type: 'server_error',
  },
}

/** As the real ones count: what was used comes back bit by bit. Gives how long a request has to wait. */
function allowance(most: number, minuteMs = 60_000): (cost: number) => number {
  let left = most
  let countedAt = performance.now()
  return cost => {
    const now = performance.now()
    left = Math.min(most, left + ((now - countedAt) * most) / minuteMs)
    countedAt = now
    if (left < cost) return Math.ceil(((cost - left) * minuteMs) / most)
    left -= cost
    return 0
  }
}

/** JSON has escapes of this kind for halves of a sign only. */
const hasHalfSign = (body: Buffer) => /[^\\]\\ud[89a-f]/.test(body.toString())
const HALF_SIGN = invalid('The request body is not valid JSON: no low surrogate in string')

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
