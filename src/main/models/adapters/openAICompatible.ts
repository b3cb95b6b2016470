import type OpenAI from 'openai'
import type {
  MCPTool,
  ModelInfo,
  ProviderTest,
  ProviderType,
  ProviderVendor,
} from '../../../contract/index.ts'
import { address } from '../../addresses/index.ts'
import { ExplainedError, forUser } from '../../errors/index.ts'
import { LOCAL_VENDORS, PROVIDER_DISPLAY_NAMES } from '../../providers/index.ts'
import { PROVIDER_BASE_URLS } from './baseUrls.ts'
import { withoutEnvironment } from './environment.ts'
import { explained } from './failures.ts'
import { checkKey } from './keys.ts'
import { getKnownModels } from './knownModels.ts'
import { toolTask, withSystemPrompt } from './messages.ts'
import { type Answer, parseEvent, silenceLimit, streamAnswer } from './stream.ts'
import type { ChatRequest, ProviderAdapter, ToolSelection } from './types.ts'

const PROBE = { timeout: 10_000 }

const NO_ADDRESS =
  'This provider has no base address. Remove it in Settings → Providers and add it again with one.'

/** Every vendor with a chat-completions API, on this computer or elsewhere. */
export class OpenAICompatibleAdapter implements ProviderAdapter {
  readonly id: string
  readonly vendor: ProviderVendor
  readonly name: string
  readonly type: ProviderType
  readonly #key: string
  readonly #baseUrl: string | undefined
  readonly #knownModels: ModelInfo[]
  #client: Promise<OpenAI> | undefined

  constructor(id: string, vendor: ProviderVendor, key: string, baseUrl?: string | null) {
    this.id = id
    this.vendor = vendor
    this.name = PROVIDER_DISPLAY_NAMES[vendor] ?? vendor
    this.type = LOCAL_VENDORS.includes(vendor) ? 'local' : 'cloud'
    this.#key = key.trim() || (this.type === 'local' ? 'no-key-required' : '')
    this.#baseUrl = baseUrl || PROVIDER_BASE_URLS[vendor]
    this.#knownModels = getKnownModels(vendor)
  }

  requireKey(): void {
    checkKey(
      this.#key,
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

  async probe(): Promise<ProviderTest> {
    try {
      await this.#proveKey()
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
    const client = await this.#connect()
    const { choices } = await client.chat.completions
      .create(
        {
          model,
          ...this.#atMost(1024, model),
          tool_choice: 'required',
          tools: tools.map(({ name, description, inputSchema }) => ({
            type: 'function',
            function: { name, description: description || name, parameters: { ...inputSchema } },
          })),
          messages: [toolTask(instruction)],
        },
        { timeout: silenceLimit() },
      )
      .catch(error => {
        throw explained(this.name, error)
      })
    const call = choices[0]?.message.tool_calls?.[0]
    if (call?.type !== 'function') return null
    return { toolName: call.function.name, toolInput: JSON.parse(call.function.arguments) }
  }

  chat(request: ChatRequest, signal?: AbortSignal) {
    const { model, maxTokens = 1000 } = request
    return streamAnswer({
      name: this.name,
      answer: completion(this.name),
      onCutOff: () => request.onCutOff?.(maxTokens),
      signal,
      ask: async call =>
        (await this.#connect()).chat.completions
          .create(
            {
              model,
              ...this.#atMost(maxTokens, model),
              messages: withSystemPrompt(request),
              stream: true,
            },
            { signal: call },
          )
          .asResponse(),
    })
  }

  /** One vendor's models that think refuse the name that all others know. */
  #atMost(tokens: number, model: string) {
    const thinks = this.vendor === 'openai' && /^(o\d|gpt-5)/.test(model)
    return thinks ? { max_completion_tokens: tokens } : { max_tokens: tokens }
  }

  /** A request that needs the key. Where the list of models fails or is missing, the shortest answer will do. */
  async #proveKey(): Promise<void> {
    const client = await this.#connect()
    try {
      // The list of models of this vendor is open to everyone.
      if (this.vendor === 'openrouter') await client.get('/auth/key', PROBE)
      else await this.#askForModels()
    } catch (error) {
      const model = this.#knownModels[0]?.id
      if (!model) throw error
      await client.chat.completions.create(
        { model, max_tokens: 1, messages: [{ role: 'user', content: 'hi' }] },
        PROBE,
      )
    }
  }

  async #askForModels(): Promise<ModelInfo[]> {
    const client = await this.#connect()
    type Listed = readonly { readonly id: string }[]
    const answer = await client.get<Listed | { readonly data?: Listed }>('/models', PROBE)
    // One vendor sends the bare list.
    const listed = 'data' in answer ? (answer.data ?? []) : (answer as Listed)
    return listed.map(({ id }) => ({
      id,
      name: id,
      contextWindow: 128_000,
      supportsStreaming: true,
      supportsTools: true,
    }))
  }

  /** The client's code is large, so it's loaded with the first request. */
  async #connect(): Promise<OpenAI> {
    this.requireKey()
    const baseURL = this.#baseUrl
    // The client would send the key to an address of its own.
    if (!baseURL) throw new ExplainedError(NO_ADDRESS, NO_ADDRESS)
    const defaultHeaders =
      this.vendor === 'openrouter' ? { 'HTTP-Referer': address('website'), 'X-Title': 'DuvevOV' } : {}
    this.#client ??= import('openai').then(({ OpenAI }) =>
      withoutEnvironment(
        () => new OpenAI({ apiKey: this.#key, baseURL, maxRetries: 0, logLevel: 'off', defaultHeaders }),
      ),
    )
    return this.#client
  }
}

interface Chunk {
  readonly choices?: readonly {
    readonly delta?: { readonly content?: string | null }
    readonly finish_reason?: string | null
  }[]
  readonly error?: unknown
}

/** Some servers close without the last word "[DONE]", after a reason to finish. */
function completion(name: string): Answer {
  let state: ReturnType<Answer['state']> = 'open'
  let isCutOff = false
  return {
    state: () => state,
    isCutOff: () => isCutOff,
    take(line) {
      if (!line.startsWith('data:')) return undefined
      const data = line.slice(5).trim()
      if (data === '[DONE]') {
        state = 'over'
        return undefined
      }
      const choice = parseEvent<Chunk>(name, data).choices?.[0]
      if (choice?.finish_reason) state = 'whole'
      if (choice?.finish_reason === 'length') isCutOff = true
      return choice?.delta?.content ?? undefined
    },
  }
}
