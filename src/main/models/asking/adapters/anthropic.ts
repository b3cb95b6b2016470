import type Anthropic from '@anthropic-ai/sdk'
import type { MCPTool, ModelInfo, ProviderTest } from '../../../../contract/index.ts'
import { address } from '../../../frame/addresses/index.ts'
import { withoutEnvironment } from './environment.ts'
import {
  brokenChoice,
  checkedKey,
  fetchFrom,
  type Key,
  keyOf,
  notTheVendor,
  testOutcome,
  type VendorFailure,
} from './failures.ts'
import { getKnownModels } from './knownModels.ts'
import { inSomeWay, messagesInTurn, toolTask } from './messages.ts'
import { NO_LIMIT, withinSilence } from './silence.ts'
import { type Answer, parseEvent, type Said, streamAnswer, Unanswered, usageOf } from './stream.ts'
import {
  CHOICE_TOKENS,
  type ChatRequest,
  type EarlyEnd,
  type ProviderAdapter,
  type ToolSelection,
} from './types.ts'

const WEB_SEARCH = 'web_search_20250305'
const SEARCH_CALLS = 6
const THINKING_TOKENS = 5000
const PROBE = { timeout: 10_000 }

export const supportsThinking = (model: string) => /claude-(sonnet|opus)/.test(model)

export class AnthropicAdapter implements ProviderAdapter {
  readonly id: string
  readonly vendor = 'anthropic'
  readonly name = 'Anthropic'
  readonly type = 'cloud'
  readonly #key: Key
  #client: Promise<Anthropic> | undefined
  /** The searches that the vendor hasn't ended, by the tools of their requests. */
  readonly #searches = new WeakMap<object, Search>()

  constructor(id: string, key: Key) {
    this.id = id
    this.#key = key
  }

  requireKey(): string {
    return checkedKey(
      keyOf(this.#key),
      'Anthropic API key is missing or could not be decrypted. Please re-enter your API key in Settings → Providers.',
    )
  }

  async listModels(): Promise<ModelInfo[]> {
    const known = getKnownModels(this.vendor)
    try {
      const { data } = await (await this.#connect()).models.list({ limit: 100 }, PROBE)
      const common = { contextWindow: 200_000, supportsStreaming: true, supportsTools: true }
      return data.map(
        ({ id, display_name: name }) => known.find(model => model.id === id) ?? { ...common, id, name },
      )
    } catch {
      return known
    }
  }

  async isAvailable(): Promise<boolean> {
    return (await this.probe()).available
  }

  probe(): Promise<ProviderTest> {
    return testOutcome(this.name, async () => {
      const { data } = await (await this.#connect()).models.list({}, PROBE)
      if (data.length === 0) throw notTheVendor(this)
    })
  }

  async hasModel(model: string): Promise<boolean> {
    const { reason } = await testOutcome(this.name, async () =>
      (await this.#connect()).models.retrieve(model, {}, PROBE),
    )
    return reason !== 'model'
  }

  async selectTool(
    tools: readonly MCPTool[],
    instruction: string,
    model: string,
    signal?: AbortSignal,
    onUsage?: ChatRequest['onUsage'],
  ): Promise<ToolSelection | null> {
    const body = {
      model,
      max_tokens: CHOICE_TOKENS,
      tools: tools.map(({ name, description, inputSchema }) => ({
        name,
        description: description || name,
        input_schema: inputSchema as Anthropic.Tool.InputSchema,
      })),
      messages: [toolTask(instruction)],
    }
    const ways: readonly Partial<Body>[] = [
      { tool_choice: { type: 'any' } },
      { tool_choice: { type: 'any' }, thinking: { type: 'disabled' } },
      { tool_choice: { type: 'auto' }, max_tokens: CHOICE_TOKENS + THINKING_TOKENS },
    ]
    const { content, stop_reason, usage } = await inSomeWay(ways, way =>
      this.#ask({ ...body, ...way }, signal),
    )
    onUsage?.(usageOf(readIn(usage), usage.output_tokens))
    // An input that was cut off would have the action carried out without the rest of it.
    if (stop_reason === 'max_tokens') throw brokenChoice(this.#asked(model))
    const use = content.find(block => block.type === 'tool_use')
    return use ? { toolName: use.name, toolInput: use.input as ToolSelection['toolInput'] } : null
  }

  chat(request: ChatRequest, signal?: AbortSignal): AsyncGenerator<string, void, undefined> {
    const { tools, onThinking, model } = request
    if (tools?.some(({ type }) => type === WEB_SEARCH)) return this.#search(request, signal)
    if (onThinking && supportsThinking(model)) return this.#think(request, onThinking, signal)
    return this.#stream(request, bodyOf(request), signal)
  }

  async *#think(
    request: ChatRequest,
    onThinking: NonNullable<ChatRequest['onThinking']>,
    signal?: AbortSignal,
  ): AsyncGenerator<string, void, undefined> {
    const plain = bodyOf(request)
    const max_tokens = Math.max(plain.max_tokens, THINKING_TOKENS + 1000)
    try {
      yield* this.#stream(request, { ...plain, max_tokens, thinking: thinkingOf(request.model) }, signal)
    } catch (error) {
      // The vendor refuses before it sends any text, so nothing is said twice. Only a refusal of the setting for
      // thinking can be helped by leaving that out.
      const { fault, message } = error as Partial<VendorFailure>
      if (signal?.aborted || fault !== 'other' || !/^400.*(thinking|budget)/.test(message ?? '')) throw error
      console.warn('[Anthropic] Thinking failed, retrying without extended thinking:', message)
      onThinking('', true)
      yield* this.#stream(request, plain, signal)
    }
  }

  #stream(request: ChatRequest, body: Body, signal?: AbortSignal) {
    const name = this.#asked(body.model)
    return streamAnswer({
      name,
      request,
      limit: limitOf(request, body),
      answer: messageStream(name),
      signal,
      ask: async call =>
        (await this.#connect()).messages.create({ ...body, stream: true }, { signal: call }).asResponse(),
    })
  }

  /**
   * The vendor searches by itself. It pauses a long search, and goes on once it has its own words back. If it refuses to
   * for now, the request that is sent again goes on there, too: each search from the start is paid for.
   */
  async *#search(request: ChatRequest, signal?: AbortSignal): AsyncGenerator<string, void, undefined> {
    const tools = request.tools as Anthropic.ToolUnion[]
    const body = { ...bodyOf(request, 1000), tools }
    const search = this.#searches.get(tools) ?? { found: [], calls: 0 }
    this.#searches.set(tools, search)
    const { found } = search
    let reason: Anthropic.StopReason | null = 'pause_turn'
    for (; search.calls < SEARCH_CALLS && reason === 'pause_turn'; search.calls++) {
      const content = found as Anthropic.ContentBlockParam[]
      const messages = [
        ...body.messages,
        ...(found.length > 0 ? [{ role: 'assistant' as const, content }] : []),
      ]
      const answer = await this.#ask({ ...body, messages }, signal)
      request.onUsage?.(usageOf(readIn(answer.usage), answer.usage.output_tokens))
      found.push(...answer.content)
      reason = answer.stop_reason
    }
    this.#searches.delete(tools)
    const results = found.flatMap(block => (block.type === 'web_search_tool_result' ? [block.content] : []))
    if (results.length > 0) {
      request.onSearched?.(
        results.flatMap(pages => (Array.isArray(pages) ? pages.map(({ url }) => url) : [])),
      )
    }
    const text = textOf(found)
    const why = reason === 'pause_turn' ? 'length' : EARLY[reason ?? '']
    if (why && !text) throw new Unanswered(this.#asked(body.model), why, limitOf(request, body))
    if (text) yield text
    if (why) request.onCutOff?.(limitOf(request, body), why)
  }

  async #ask(body: Body, signal?: AbortSignal): Promise<Anthropic.Message> {
    const client = await this.#connect()
    return withinSilence({ name: this.#asked(body.model) }, signal, call =>
      client.messages.create(body, { signal: call }),
    )
  }

  #asked = (model: string) => `${this.name} (${model})`

  /** The client's code is large, so it's loaded with the first request. */
  async #connect(): Promise<Anthropic> {
    if (this.#client) return this.#client
    const options = {
      apiKey: this.requireKey(),
      baseURL: address('anthropic'),
      fetch: fetchFrom(this),
      timeout: NO_LIMIT,
    }
    this.#client ??= import('@anthropic-ai/sdk').then(({ Anthropic }) =>
      withoutEnvironment(() => new Anthropic({ ...options, maxRetries: 0, logLevel: 'off' })),
    )
    return this.#client
  }
}

type Body = Anthropic.MessageCreateParamsNonStreaming

interface Search {
  readonly found: Anthropic.ContentBlock[]
  calls: number
}

function bodyOf(request: ChatRequest, defaultTokens = 8000): Body {
  const { model, maxTokens = defaultTokens, systemPrompt } = request
  return {
    model,
    // These think unasked, which counts as a part of the answer.
    max_tokens: maxTokens + (versionOf(model) >= 500 ? THINKING_TOKENS : 0),
    ...(systemPrompt && { system: systemPrompt }),
    messages: messagesInTurn(request),
    ...reusable(request),
  }
}

/** The limit as it was set, without the room for thoughts. */
const limitOf = ({ maxTokens }: ChatRequest, { max_tokens }: Body): number => maxTokens ?? max_tokens

const textBlock = (text: string) => ({ type: 'text', text }) as const
/** The vendor keeps all that it has read up to here for some minutes, and reads it again for a tenth of the price. */
const kept = (text: string) => [{ ...textBlock(text), cache_control: { type: 'ephemeral' } as const }]

/**
 * The vendor can reuse only what comes before the first change. So what is true only now moves from the system prompt
 * to the end, behind the conversation so far.
 */
function reusable(request: ChatRequest): Pick<Body, 'system' | 'messages'> | undefined {
  const { systemPrompt = '', changesFrom = [] } = request
  const starts = changesFrom.map(words => systemPrompt.indexOf(words)).filter(start => start > 0)
  const parts = [0, ...starts].map((start, index) => systemPrompt.slice(start, starts[index]).trim())
  const latest = parts.pop()
  const messages = messagesInTurn(request)
  const last = messages.pop()
  if (parts.length === 0 || last?.role !== 'user') return undefined
  const now = `<current_state>\n${latest}\n</current_state>`
  return {
    system: parts.flatMap(kept),
    messages: [
      ...messages.map((message, index) =>
        index === messages.length - 1 ? { ...message, content: kept(message.content) } : message,
      ),
      { role: 'user', content: [textBlock(now), textBlock(last.content)] },
    ],
  }
}

type InputTokens = Pick<
  Anthropic.Usage,
  'input_tokens' | 'cache_read_input_tokens' | 'cache_creation_input_tokens'
>

/** The vendor counts apart what it has read again, and what it keeps for the next time. */
const readIn = (usage: InputTokens | undefined): number =>
  (usage?.input_tokens ?? 0) +
  (usage?.cache_read_input_tokens ?? 0) +
  (usage?.cache_creation_input_tokens ?? 0)

/** A model's version as one number: 407 for 4.7. */
function versionOf(model: string): number {
  const [, major, minor] = /-(\d{1,2})(?:-(\d{1,2}))?(?:-|$)/.exec(model) ?? []
  return Number(major) * 100 + Number(minor ?? 0)
}

/** From version 4.7 on, a model decides by itself how much to think, and refuses to be told. */
const thinkingOf = (model: string): Anthropic.ThinkingConfigParam =>
  versionOf(model) >= 407 ? { type: 'adaptive' } : { type: 'enabled', budget_tokens: THINKING_TOKENS }

const EARLY: Readonly<Partial<Record<string, EarlyEnd>>> = {
  max_tokens: 'length',
  refusal: 'refused',
  model_context_window_exceeded: 'full',
}

/** A sentence can go on from one text to the next; a search between two of them ends it. */
function textOf(content: readonly Anthropic.ContentBlock[]): string {
  const runs = content.map(block => (block.type === 'text' ? block.text : '\0')).join('')
  return runs.split(/\0+/).filter(Boolean).join('\n\n')
}

function messageStream(name: string): Answer {
  let over = false
  let early: EarlyEnd | undefined
  let inputTokens = 0
  let outputTokens = 0

  function take(line: string): Said | undefined {
    if (!line.startsWith('data:')) return undefined
    const event = parseEvent<Anthropic.RawMessageStreamEvent>(name, line.slice(5))
    switch (event.type) {
      case 'message_start':
        inputTokens = readIn(event.message.usage)
        outputTokens = event.message.usage?.output_tokens ?? 0
        return undefined
      case 'content_block_delta':
        if (event.delta.type === 'text_delta') return { text: event.delta.text }
        return event.delta.type === 'thinking_delta' ? { thinking: event.delta.thinking } : undefined
      case 'message_delta':
        outputTokens = event.usage?.output_tokens ?? outputTokens
        early = EARLY[event.delta.stop_reason ?? '']
        return undefined
      case 'message_stop':
        over = true
        return undefined
      default:
        return undefined
    }
  }

  return {
    take,
    state: () => (over ? 'over' : 'open'),
    earlyEnd: () => early,
    usage: () => usageOf(inputTokens, outputTokens),
  }
}
