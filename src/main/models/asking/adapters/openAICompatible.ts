import type OpenAI from 'openai'
import type {
  MCPTool,
  ModelInfo,
  ProviderTest,
  ProviderType,
  ProviderVendor,
} from '../../../../contract/index.ts'
import { VENDORS } from '../../../../contract/vendors.ts'
import { address } from '../../../frame/addresses/index.ts'
import { type HttpError, rootOf } from '../../../frame/http/index.ts'
import { PROVIDER_DISPLAY_NAMES, providerType } from '../../providers/index.ts'
import { PROVIDER_BASE_URLS } from './baseUrls.ts'
import { withoutEnvironment } from './environment.ts'
import {
  bodyOf,
  brokenChoice,
  checkedKey,
  fetchFrom,
  isTooLongFor,
  type Key,
  keyOf,
  noModel,
  notTheVendor,
  StrayCall,
  testOutcome,
  VendorFailure,
  vendorRefusal,
} from './failures.ts'
import { getKnownModels, isChatModel, isNamedCloud } from './knownModels.ts'
import { lmStudioModels, requireLoadedRoom } from './lmStudio.ts'
import { CALL_MARKS, inSomeWay, tokensOf, toolTask, withSystemPrompt } from './messages.ts'
import { NO_LIMIT, withinSilence } from './silence.ts'
import { type Answer, parseEvent, reportedFailure, streamAnswer, Unanswered, usageOf } from './stream.ts'
import {
  CHOICE_TOKENS,
  type ChatRequest,
  type EarlyEnd,
  type ProviderAdapter,
  type ToolSelection,
} from './types.ts'
import { fetchUnhurried } from './unhurried.ts'

const PROBE = { timeout: 10_000 }

/** Thoughts count as a part of the answer, so a model that thinks may use so many tokens more. */
const THINKING_TOKENS = 5000

/** What a server on this computer gets in place of a key. */
const NO_KEY = 'no-key-required'
const NO_ADDRESS = 'This provider has no base address. Enter it in Settings → Providers.'

/** Every vendor with a chat-completions API, on this computer or elsewhere. */
export class OpenAICompatibleAdapter implements ProviderAdapter {
  readonly id: string
  readonly vendor: ProviderVendor
  readonly name: string
  readonly type: ProviderType
  readonly #key: Key
  readonly #baseUrl: string | undefined
  readonly #knownModels: ModelInfo[]
  /** What the server has refused, each beside the model that was asked. */
  readonly #refused = new Set<string>()
  /** The models that were found to think. */
  readonly #thinkers = new Set<string>()
  #client: Promise<OpenAI> | undefined

  constructor(id: string, vendor: ProviderVendor, key: Key, baseUrl?: string | null) {
    this.id = id
    this.vendor = vendor
    this.name = PROVIDER_DISPLAY_NAMES[vendor] ?? vendor
    this.#baseUrl = baseUrl || PROVIDER_BASE_URLS[vendor]
    this.type = providerType(vendor, this.#baseUrl)
    this.#key = key
    this.#knownModels = getKnownModels(vendor)
  }

  requireKey(): string {
    return checkedKey(
      keyOf(this.#key) || (this.type === 'local' ? NO_KEY : ''),
      `No API key configured for ${this.name}. If you already entered one, it exists on disk but could not be ` +
        "decrypted on this machine (keys are encrypted against this machine's Keychain and this app's signing " +
        'identity). Re-enter it in Settings → Providers.',
    )
  }

  async listModels(): Promise<ModelInfo[]> {
    try {
      const models = await this.#askForModels()
      return models.length > 0 ? models : this.#knownModels
    } catch {
      return this.#knownModels
    }
  }

  async isAvailable(): Promise<boolean> {
    return (await this.probe()).available
  }

  /** Tries the key with the list of models or, where the vendor has none, with a request for the shortest answer. */
  async probe(): Promise<ProviderTest> {
    const listed = await testOutcome(this.#placed, async () => {
      // The list of models of this vendor is open to everyone.
      if (this.vendor === 'openrouter') return this.#requireKnownKey()
      const models = await this.#askForModels()
      if (models.length === 0 && this.type === 'local') throw noModel(this.vendor)
      return models
    })
    const model = this.#knownModels[0]?.id
    if (listed.available || listed.reason !== 'other' || !model) return listed
    const answered = await testOutcome(this.name, () => this.#sayLittle(model))
    return answered.reason === 'model' ? { available: true } : answered
  }

  /** Some lists leave out models that the vendor has, so a model that is missing there is asked for a word. */
  async hasModel(model: string): Promise<boolean> {
    const listed = await this.#askForModels().catch(() => [])
    if (listed.some(({ id }) => id === model)) return true
    return (await testOutcome(this.name, () => this.#sayLittle(model))).reason !== 'model'
  }

  async selectTool(
    tools: readonly MCPTool[],
    instruction: string,
    model: string,
    signal?: AbortSignal,
    onUsage?: ChatRequest['onUsage'],
  ): Promise<ToolSelection | null> {
    const client = await this.#connect()
    const name = this.#asked(model)
    const made = { tool_choice: 'required' as const }
    const withoutThinking = WITHOUT_THINKING[this.vendor]
    const ways = [
      made,
      ...(withoutThinking ? [{ ...made, ...withoutThinking }] : []),
      { tool_choice: 'auto' as const },
    ]
    const before = this.#roomToThink(model)
    let room = before
    const ask = (way: (typeof ways)[number], call: AbortSignal) => {
      if (way.tool_choice === 'auto') this.#thinkers.add(model)
      const send = async (roomToThink: number) => {
        room = roomToThink
        const answer = await client.chat.completions.create(
          {
            model,
            ...this.#atMost(CHOICE_TOKENS + room, model),
            // These models take no tools while they think.
            ...(this.vendor === 'openai' &&
              /^gpt-(5\.[6-9]|[6-9])/.test(model) && { reasoning_effort: 'none' }),
            ...way,
            tools: tools.map(({ name, description, inputSchema }) => ({
              type: 'function',
              function: { name, description: description || name, parameters: { ...inputSchema } },
            })),
            messages: [toolTask(instruction)],
          },
          { signal: call },
        )
        // One vendor reports with success that it has failed on the way.
        const { error } = answer as { readonly error?: unknown }
        if (error) throw reportedFailure(name, JSON.stringify(answer), error)
        return answer
      }
      return this.#otherwise(model, send)
    }
    const { choices, usage } = await inSomeWay(ways, way =>
      withinSilence({ name, server: this.#server }, signal, call => ask(way, call)),
    )
    onUsage?.(usageIn(usage))
    requireFinished(name, choices[0]?.finish_reason)
    // One vendor leaves out its type.
    const call = choices[0]?.message.tool_calls?.find(each => 'function' in each)?.function
    if (!call?.arguments && choices[0]?.finish_reason === 'length') {
      this.#thinkers.add(model)
      this.#refused.delete(`room ${model}`)
      if (this.#roomToThink(model) === Math.max(before, room)) {
        throw room === 0 ? new Unanswered(name, 'full', 0) : brokenChoice(name)
      }
      return this.selectTool(tools, instruction, model, signal, onUsage)
    }
    return call ? { toolName: call.name, toolInput: inputOf(name, call.arguments) } : null
  }

  async *chat(request: ChatRequest, signal?: AbortSignal): AsyncGenerator<string, void, undefined> {
    const { model, onThinking } = request
    const room = this.#roomToThink(model)
    const watched: ChatRequest = {
      ...request,
      onThinking: (text, done) => {
        this.#thinkers.add(model)
        onThinking?.(text, done)
      },
      onCutOff: (limit, why) => {
        this.#refused.delete(`room ${model}`)
        request.onCutOff?.(limit, why)
      },
    }
    try {
      yield* this.#answer(watched, signal)
    } catch (error) {
      // The model's thoughts have taken up the room for the answer, so it gets more. If that was refused, it may have been
      // for a larger request.
      if (!(error instanceof Unanswered && error.why === 'length')) throw error
      this.#thinkers.add(model)
      this.#refused.delete(`room ${model}`)
      if (this.#roomToThink(model) === room) throw error
      yield* this.#answer(watched, signal)
    }
  }

  #answer(request: ChatRequest, signal?: AbortSignal) {
    const { model, maxTokens = 1000 } = request
    const name = this.#asked(model)
    const messages = withSystemPrompt(request)
    return streamAnswer({
      name,
      server: this.#server,
      request,
      limit: maxTokens,
      answer: completion(
        name,
        request.readsCalls,
        () => this.#thinkers.add(model),
        // This one searches the web for each answer.
        this.vendor === 'perplexity' ? request.onSearched : undefined,
      ),
      signal,
      ask: async call => {
        const client = await this.#connect()
        if (this.vendor === 'lmstudio') await requireLoadedRoom(name, request, client.baseURL)
        const send = async (roomToThink: number) => {
          const stream = !this.#refuses('stream', model)
          // Most vendors tell what an answer has used only if they are asked.
          const asksForUsage = stream && this.vendor !== 'mistral' && !this.#refuses('usage', model)
          const body = {
            model,
            ...this.#atMost(maxTokens + roomToThink, model),
            messages,
            stream,
            ...(asksForUsage && { stream_options: { include_usage: true } }),
          }
          const answer = await client.chat.completions.create(body, { signal: call }).asResponse()
          return stream ? answer : asEvents(await answer.text())
        }
        // A long conversation is shortened further before the model gets less room for its thoughts. A short one is kept.
        const isLong = tokensOf({ ...request, systemPrompt: '' }) > THINKING_TOKENS / 2
        const hasShorter = () => request.hasShorter?.(isLong, true) ?? false
        return this.#otherwise(model, send, hasShorter).catch(error => {
          const body = bodyOf(error)
          if (callIn(body) === undefined) throw error
          return asEvents(body)
        })
      },
    })
  }

  /** Sends a request. What the server refuses of it is put otherwise from then on, if there is another way. */
  async #otherwise<T>(
    model: string,
    send: (roomToThink: number) => Promise<T>,
    hasShorter: ChatRequest['hasShorter'] = () => false,
    room = this.#roomToThink(model),
  ): Promise<T> {
    // Others can learn of a refusal while this request is under way, and it is refused all the same.
    const known = new Set(this.#refused)
    try {
      return await send(room)
    } catch (error) {
      const { message, body = message, status } = rootOf(error as Error) as Partial<HttpError>
      const told = String(body)
      // From 429 on, a vendor is busy or has failed. It can speak of too many tokens then, too.
      const isTooLong = !(Number(status) >= 429) && isTooLongFor(told)
      const refusal = REFUSALS.find(([, words]) => words.test(told))?.[0] ?? (isTooLong ? 'room' : undefined)
      const what = `${refusal} ${model}`
      if (refusal === 'room' && room === 0) {
        // It is too large even without, so that a smaller one may well have the room.
        this.#refused.delete(what)
        throw error
      }
      if (!refusal || known.has(what) || (isTooLong && hasShorter())) throw error
      // Other requests may well be shorter, and without this room, their answers could be cut off. Where a plan counts the room
      // as used, it would be waited for each time.
      if (isTooLong && refusal === 'room') return this.#otherwise(model, send, hasShorter, 0)
      this.#refused.add(what)
      return this.#otherwise(model, send, hasShorter)
    }
  }

  #refuses = (what: (typeof REFUSALS)[number][0], model: string) => this.#refused.has(`${what} ${model}`)

  /** Where the requests have to queue: a server of the user's own answers one after the other. */
  get #server(): string | undefined {
    return this.type === 'local' ? this.#baseUrl : undefined
  }

  /** The provider's name, with its address if the user has entered that: it may be what is wrong. */
  get #placed(): string {
    return VENDORS[this.vendor].address || !this.#baseUrl ? this.name : `${this.name} at ${this.#baseUrl}`
  }

  #asked = (model: string) => `${this.name} (${model})`

  /** Some vendors' own models tell by their names that they think. All others are known once they have done it. */
  #thinks = (model: string) =>
    THINKERS[this.vendor]?.test(model) || this.#thinkers.has(model) || this.#refuses('max_tokens', model)

  /** Some plans count this room as if it was used, and then take no request with it. */
  #roomToThink = (model: string) =>
    this.#thinks(model) && !this.#refuses('room', model) ? THINKING_TOKENS : 0

  /** The field that limits the answer. OpenAI's models that think refuse the one that all others know. */
  #atMost(room: number, model: string) {
    const isNamed = this.vendor === 'openai' && THINKERS.openai?.test(model)
    return isNamed || this.#refuses('max_tokens', model)
      ? { max_completion_tokens: room }
      : { max_tokens: room }
  }

  async #sayLittle(model: string): Promise<void> {
    const client = await this.#connect()
    const messages = [{ role: 'user' as const, content: 'hi' }]
    const { choices } = await this.#otherwise(model, room =>
      client.chat.completions.create({ model, ...this.#atMost(1 + room, model), messages }, PROBE),
    )
    if (!Array.isArray(choices)) throw notTheVendor(this)
  }

  async #requireKnownKey(): Promise<void> {
    const client = await this.#connect()
    const { data } = await client.get<{ readonly data?: unknown }>('/auth/key', PROBE)
    if (!data) throw notTheVendor(this)
  }

  /** The vendor's models that can chat, as far as their names tell. */
  async #askForModels(): Promise<ModelInfo[]> {
    const client = await this.#connect()
    const local = this.vendor === 'lmstudio' && (await lmStudioModels(client.baseURL))
    if (local) return local
    const answer = await client.get<unknown>('/models', PROBE)
    // One vendor sends the bare list. A server that answers every address sends none.
    const listed = Array.isArray(answer) ? answer : (answer as { data?: unknown }).data
    if (!Array.isArray(listed)) {
      throw notTheVendor(this)
    }
    return (listed as { id: string }[]).flatMap(model => {
      // One vendor's list has a folder before each name that its chat refuses.
      const id = model.id.replace(/^models\//, '')
      if (!isChatModel(id)) return []
      const inCloud = this.type === 'local' && isNamedCloud(id)
      return [{ id, name: id, contextWindow: 128_000, supportsStreaming: true, supportsTools: true, inCloud }]
    })
  }

  /** The client's code is large, so it's loaded with the first request. */
  async #connect(): Promise<OpenAI> {
    if (this.#client) return this.#client
    const apiKey = this.requireKey()
    const baseURL = this.#baseUrl
    // The client would send the key to an address of its own.
    if (!baseURL) throw new VendorFailure('other', NO_ADDRESS)
    const defaultHeaders =
      this.vendor === 'openrouter' ? { 'HTTP-Referer': address('website'), 'X-Title': 'DuvevOV' } : {}
    const fetch = this.#server ? fetchUnhurried : fetchFrom(this)
    const options = { apiKey, baseURL, defaultHeaders, fetch, timeout: NO_LIMIT }
    const client = import('openai').then(({ OpenAI }) =>
      withoutEnvironment(() => new OpenAI({ ...options, maxRetries: 0, logLevel: 'off' })),
    )
    // The keychain may only be locked, and have the key for the next request.
    if (apiKey !== NO_KEY) this.#client = client
    return client
  }
}

/** What some servers refuse, and the words by which their refusals tell it. */
const REFUSALS = [
  ['usage', /stream_options/],
  ['max_tokens', /use .?max_completion_tokens/i],
  ['stream', /must be verified to stream/],
  ['room', /request too large/i],
] as const

const THINKERS: Readonly<Partial<Record<ProviderVendor, RegExp>>> = {
  openai: /^(o\d|gpt-[5-9])/,
  google: /^gemini-/,
  deepseek: /^deepseek-/,
  xai: /^grok-/,
}

/** How some vendors are told that the model isn't to think. */
const WITHOUT_THINKING: Readonly<Partial<Record<ProviderVendor, object>>> = {
  deepseek: { thinking: { type: 'disabled' } },
  qwen: { enable_thinking: false },
}

/** Arguments are JSON as text, which can be cut off. Where a tool has no fields, some vendors send none. */
function inputOf(name: string, text: string | undefined): ToolSelection['toolInput'] {
  try {
    return JSON.parse(text?.trim() || '{}')
  } catch {
    throw brokenChoice(name)
  }
}

type Content =
  string | readonly { readonly type: string; readonly text?: string; readonly thinking?: Content }[]

interface Used {
  readonly prompt_tokens?: number
  readonly completion_tokens?: number
  readonly total_tokens?: number
  readonly completion_tokens_details?: { readonly reasoning_tokens?: number } | null
}

/** One vendor counts the tokens of thoughts only in the total. */
const usageIn = ({ prompt_tokens = 0, completion_tokens = 0, total_tokens = 0 }: Used = {}) =>
  usageOf(prompt_tokens, Math.max(completion_tokens, total_tokens - prompt_tokens))

/** Whether the model has thought, even if the vendor doesn't show its thoughts. */
const hasThought = (used: Used): boolean =>
  Boolean(used.completion_tokens_details?.reasoning_tokens) ||
  (usageIn(used)?.outputTokens ?? 0) > (used.completion_tokens ?? 0)

interface Delta {
  readonly content?: Content | null
  readonly reasoning_content?: string | null
  readonly refusal?: string | null
  /** Calls of tools that the model wasn't offered. Their arguments can come in pieces. */
  readonly tool_calls?: readonly { readonly function?: { name?: string; arguments?: string } }[] | null
}

interface Chunk {
  /** The tokens of all that has come so far. Some vendors send this with each piece, others after the last one. */
  readonly usage?: Used | null
  readonly choices?: readonly {
    readonly delta?: Delta
    /** The whole answer, where it isn't streamed. One vendor ends its streams with it, too. */
    readonly message?: Delta
    readonly finish_reason?: string | null
  }[]
  /** The pages that one vendor has found for its answer. Other servers send anything under these names. */
  readonly citations?: unknown
  readonly search_results?: unknown
}

const EARLY: Readonly<Partial<Record<string, EarlyEnd>>> = {
  length: 'length',
  model_length: 'length',
  content_filter: 'refused',
}

/** Two vendors end half an answer as if it was whole. The status is what a refusal would have. */
const BROKEN: Readonly<Partial<Record<string, number>>> = { insufficient_system_resource: 503, error: 500 }

function requireFinished(name: string, reason: string | null | undefined): void {
  const status = BROKEN[reason ?? '']
  if (status) throw vendorRefusal(name, status, '')
  if (reason?.startsWith('function_call_filter')) throw new StrayCall(name)
}

/** An answer that came in one piece, as the events of a stream. */
const asEvents = (json: string) => new Response(`data: ${json.replace(/[\r\n]+/g, ' ')}\n\ndata: [DONE]\n\n`)

/** The call of a tool that one vendor refuses once the model has written it; undefined if there is none. */
function callIn(report: string): string | undefined {
  if (!report.includes('"failed_generation"')) return undefined
  const { error } = JSON.parse(report) as { readonly error?: { readonly failed_generation?: unknown } }
  return String(error?.failed_generation ?? '')
}

/** Some servers close without the last word "[DONE]", after a reason to finish. */
function completion(
  name: string,
  readsCalls: boolean | undefined,
  onHiddenThought: () => void,
  onSearched?: ChatRequest['onSearched'],
): Answer {
  let state: ReturnType<Answer['state']> = 'open'
  let early: EarlyEnd | undefined
  let used: Chunk['usage']
  let isCalling = false
  let isStreamed = false
  let found: ReadonlySet<string> | undefined

  /** Calls as the text that other models write in their place. */
  function callsIn({ tool_calls }: Delta, isEnd: boolean): string {
    const end = `}${CALL_MARKS.closing}`
    let text = ''
    for (const { function: call } of (readsCalls && tool_calls) || []) {
      if (call?.name) {
        text += `${isCalling ? end : ''}${CALL_MARKS.opening}{"name":${JSON.stringify(call.name)},"arguments":`
        isCalling = true
      }
      text += call?.arguments ?? ''
    }
    if (!isCalling || !isEnd) return text
    isCalling = false
    return text + end
  }

  return {
    state: () => state,
    earlyEnd: () => early,
    usage: () => usageIn(used ?? undefined),
    take(line) {
      if (!line.startsWith('data:')) return undefined
      const data = line.slice(5).trim()
      if (data === '[DONE]') {
        state = 'over'
        return undefined
      }
      const call = callIn(data)
      if (call !== undefined) {
        if (!readsCalls || !call) throw new StrayCall(name)
        state = 'over'
        return { text: CALL_MARKS.opening + call + CALL_MARKS.closing }
      }
      const { choices, usage, citations, search_results } = parseEvent<Chunk>(name, data)
      const listed = [citations, search_results].flat().map(page => Object(page).url ?? page)
      const pages = new Set([...(found ?? []), ...listed.filter(page => typeof page === 'string')])
      if (pages.size !== found?.size) onSearched?.([...pages])
      found = pages
      const { message = {}, delta, finish_reason } = choices?.[0] ?? {}
      isStreamed ||= Boolean(delta)
      const added = delta ?? (isStreamed ? {} : message)
      used = usage ?? used
      if (usage && hasThought(usage)) onHiddenThought()
      const { content, reasoning_content, refusal } = added
      requireFinished(name, finish_reason)
      if (finish_reason) {
        state = 'whole'
        early ??= EARLY[finish_reason]
      }
      if (refusal) early = 'refused'
      return {
        text: (textIn(content, 'text') || refusal || '') + callsIn(added, Boolean(finish_reason)),
        thinking: reasoning_content || textIn(content, 'thinking'),
      }
    },
  }
}

/** One vendor sends a list of parts in place of a text, where thinking holds such a list again. */
function textIn(content: Content | null | undefined, type: 'text' | 'thinking'): string {
  if (typeof content === 'string') return type === 'text' ? content : ''
  const parts = (content ?? []).filter(part => part.type === type)
  return parts.map(part => (type === 'text' ? part.text : textIn(part.thinking, 'text')) ?? '').join('')
}
