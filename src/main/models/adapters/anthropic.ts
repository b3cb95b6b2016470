import type Anthropic from '@anthropic-ai/sdk'
import type { MCPTool, ModelInfo, ProviderTest } from '../../../contract/index.ts'
import { address } from '../../addresses/index.ts'
import { forUser } from '../../errors/index.ts'
import { withoutEnvironment } from './environment.ts'
import { explained } from './failures.ts'
import { checkKey } from './keys.ts'
import { getKnownModels } from './knownModels.ts'
import { conversation, toolTask } from './messages.ts'
import { type Answer, parseEvent, silenceLimit, streamAnswer } from './stream.ts'
import type { ChatRequest, ProviderAdapter, ToolSelection } from './types.ts'

const WEB_SEARCH = 'web_search_20250305'
const SEARCH_CALLS = 6
const THINKING_TOKENS = 5000

/** Words of a refusal that a request without thinking may escape. */
const THINKING_REFUSED = /thinking|budget|authentication|temperature|invalid/

export const supportsThinking = (model: string) => /claude-(sonnet|opus)/.test(model)

export class AnthropicAdapter implements ProviderAdapter {
  readonly id: string
  readonly vendor = 'anthropic'
  readonly name = 'Anthropic'
  readonly type = 'cloud'
  readonly #key: string
  #client: Promise<Anthropic> | undefined

  constructor(id: string, key: string | null) {
    this.id = id
    this.#key = key?.trim() ?? ''
  }

  requireKey(): void {
    checkKey(
      this.#key,
      'Anthropic API key is missing or could not be decrypted. Please re-enter your API key in Settings → Providers.',
    )
  }

  async listModels(): Promise<ModelInfo[]> {
    return getKnownModels(this.vendor)
  }

  async isAvailable(): Promise<boolean> {
    return (await this.probe()).available
  }

  async probe(): Promise<ProviderTest> {
    try {
      await (await this.#connect()).models.list({}, { timeout: 10_000 })
      return { available: true }
    } catch (error) {
      return { available: false, error: forUser(explained(this.name, error), this.vendor) }
    }
  }

  async selectTool(
    tools: readonly MCPTool[],
    instruction: string,
    model: string,
  ): Promise<ToolSelection | null> {
    const { content } = await this.#ask({
      model,
      max_tokens: 1024,
      tool_choice: { type: 'any' },
      tools: tools.map(({ name, description, inputSchema }) => ({
        name,
        description: description || name,
        input_schema: inputSchema as Anthropic.Tool.InputSchema,
      })),
      messages: [toolTask(instruction)],
    })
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
    let answered = false
    try {
      const thinking = { type: 'enabled', budget_tokens: THINKING_TOKENS } as const
      const max_tokens = Math.max(plain.max_tokens, THINKING_TOKENS + 1000)
      for await (const text of this.#stream(
        request,
        { ...plain, max_tokens, thinking, temperature: 1 },
        signal,
      )) {
        answered = true
        yield text
      }
    } catch (error) {
      const { message } = error as Error
      // A second answer after the beginning of a first would be neither of the two.
      if (answered || signal?.aborted || !THINKING_REFUSED.test(message)) throw error
      console.warn('[Anthropic] Thinking failed, retrying without extended thinking:', message)
      onThinking('', true)
      yield* this.#stream(request, plain, signal)
    }
  }

  #stream(request: ChatRequest, body: Body, signal?: AbortSignal) {
    return streamAnswer({
      name: this.name,
      answer: messageStream(this.name, request),
      onCutOff: () => request.onCutOff?.(body.max_tokens),
      signal,
      ask: async call =>
        (await this.#connect()).messages.create({ ...body, stream: true }, { signal: call }).asResponse(),
    })
  }

  /** The vendor searches by itself; each further call lets it go on with what it found. */
  async *#search(request: ChatRequest, signal?: AbortSignal): AsyncGenerator<string, void, undefined> {
    const body = { ...bodyOf(request, 1000), tools: request.tools as Anthropic.ToolUnion[] }
    const messages: Anthropic.MessageParam[] = [...body.messages]
    let text = ''
    let isCutOff = false
    for (let calls = 0; calls < SEARCH_CALLS; calls++) {
      const { content, stop_reason } = await this.#ask({ ...body, messages }, signal)
      const texts = content.flatMap(block => (block.type === 'text' ? [block.text] : []))
      if (texts.length > 0) text = texts.join('\n')
      if (stop_reason === 'max_tokens') isCutOff = true
      if (stop_reason !== 'tool_use') break
      messages.push({ role: 'assistant', content }, { role: 'user', content: content.flatMap(searched) })
    }
    if (text) yield text
    if (isCutOff) request.onCutOff?.(body.max_tokens)
  }

  async #ask(body: Body, signal?: AbortSignal): Promise<Anthropic.Message> {
    const client = await this.#connect()
    try {
      return await client.messages.create(body, { signal, timeout: silenceLimit() })
    } catch (error) {
      signal?.throwIfAborted()
      throw explained(this.name, error)
    }
  }

  /** The client's code is large, so it's loaded with the first request. */
  async #connect(): Promise<Anthropic> {
    this.requireKey()
    const baseURL = address('anthropic')
    this.#client ??= import('@anthropic-ai/sdk').then(({ Anthropic }) =>
      withoutEnvironment(() => new Anthropic({ apiKey: this.#key, baseURL, maxRetries: 0, logLevel: 'off' })),
    )
    return this.#client
  }
}

/** The models that think want the temperature said, which the client's types leave out. */
type Body = Anthropic.MessageCreateParamsNonStreaming & { readonly temperature?: number }

function bodyOf(request: ChatRequest, defaultTokens = 8000): Body {
  const { model, maxTokens = defaultTokens, systemPrompt } = request
  return {
    model,
    max_tokens: maxTokens,
    ...(systemPrompt && { system: systemPrompt }),
    messages: conversation(request),
  }
}

const searched = (block: Anthropic.ContentBlock): Anthropic.ToolResultBlockParam[] =>
  block.type === 'tool_use'
    ? [
        {
          type: 'tool_result',
          tool_use_id: block.id,
          content: 'Search executed. Continue with retrieved information.',
        },
      ]
    : []

function messageStream(name: string, { onThinking, onUsage }: ChatRequest): Answer {
  let over = false
  let isCutOff = false
  let block = 'text'
  let inputTokens = 0
  let outputTokens = 0

  function take(line: string): string | undefined {
    if (!line.startsWith('data:')) return undefined
    const event = parseEvent<Anthropic.RawMessageStreamEvent>(name, line.slice(5))
    switch (event.type) {
      case 'message_start':
        inputTokens = event.message.usage?.input_tokens ?? 0
        return undefined
      case 'content_block_start':
        block = event.content_block.type
        return undefined
      case 'content_block_delta':
        if (event.delta.type === 'text_delta' && block === 'text') return event.delta.text
        if (event.delta.type === 'thinking_delta' && block === 'thinking' && event.delta.thinking) {
          onThinking?.(event.delta.thinking, false)
        }
        return undefined
      case 'message_delta':
        outputTokens = event.usage?.output_tokens ?? outputTokens
        isCutOff = event.delta.stop_reason === 'max_tokens'
        return undefined
      case 'message_stop':
        over = true
        onThinking?.('', true)
        if (inputTokens > 0 || outputTokens > 0) onUsage?.({ inputTokens, outputTokens })
        return undefined
    }
  }

  return { take, state: () => (over ? 'over' : 'open'), isCutOff: () => isCutOff }
}
