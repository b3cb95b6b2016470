import type { ModelInfo, ProviderTest } from '../../../../contract/index.ts'
import { getJson, type HttpError } from '../../../frame/http/index.ts'
import { PROVIDER_BASE_URLS } from './baseUrls.ts'
import { bodyOf, noModel, testOutcome, VendorFailure } from './failures.ts'
import { isChatModel, isNamedCloud } from './knownModels.ts'
import { CALL_MARKS, hasRoom, requireRoom, tokensOf, withSystemPrompt } from './messages.ts'
import { type Answer, reportedFailure, streamAnswer, Unanswered, usageOf } from './stream.ts'
import type { ChatRequest, ProviderAdapter, Usage } from './types.ts'
import { fetchUnhurried } from './unhurried.ts'

interface Tags {
  readonly models?: readonly {
    readonly name: string
    /** Where the model runs, if that isn't here. */
    readonly remote_host?: string
  }[]
}

/** What a model is, as far as it is read. Older servers leave most of it out. */
interface Shown {
  readonly capabilities?: readonly string[]
  readonly model_info?: Readonly<Record<string, unknown>>
}

interface Piece {
  readonly message?: {
    readonly content?: string
    readonly thinking?: string
    /** Calls of tools, which some models make though they were offered none. */
    readonly tool_calls?: readonly {
      readonly function: { readonly name: string; readonly arguments: object }
    }[]
  }
  readonly done?: boolean
  readonly done_reason?: string
  readonly prompt_eval_count?: number
  readonly eval_count?: number
  readonly error?: string
}

/** Models that can think do so unasked, and it counts as a part of the answer. */
const THINKING_TOKENS = 5000

/** The room for a conversation grows in such steps: with each change the model is loaded anew. */
const CONTEXT_STEP = 16_384

/** Where memory holds less, it hardly holds the model itself, and nothing is gained by a shorter request. */
const LEAST_CONTEXT = 4096

/** How long a model stays loaded that nobody asks. */
const KEPT_MS = 5 * 60_000

/** For how long a model isn't loaded with more room than the memory could last hold. */
const LIMITED_MS = 30 * 60_000

/** A number of tokens, and when that was last true. */
interface Room {
  readonly tokens: number
  readonly at: number
}

/** The memory didn't hold a model with the room that was asked for. */
interface Lack {
  readonly most: number
  readonly error: Error
}

/** Why a load has failed. A model can write such words itself. */
const LACKS_MEMORY = /more system memory|process has terminated[\s\S]*(?:insufficient|out of) memory/i

export class OllamaAdapter implements ProviderAdapter {
  readonly id: string
  readonly vendor = 'ollama'
  readonly name = 'Ollama'
  readonly type = 'local'
  readonly #base: string
  readonly #shown = new Map<string, Shown>()
  /** With how much room each model is loaded. */
  readonly #loaded = new Map<string, Room>()
  /** How much room the memory holds, for models that couldn't be loaded with more. */
  readonly #limits = new Map<string, Room>()

  constructor(id: string, baseUrl?: string | null) {
    this.id = id
    this.#base = (baseUrl || PROVIDER_BASE_URLS.ollama || '').replace(/\/$/, '')
  }

  async listModels(): Promise<ModelInfo[]> {
    return this.#askForModels(5000).catch(() => [])
  }

  async isAvailable(): Promise<boolean> {
    return (await this.probe()).available
  }

  probe(): Promise<ProviderTest> {
    return testOutcome(this.name, async () => {
      const models = await this.#askForModels(3000)
      if (models.length === 0) throw noModel(this.vendor)
    })
  }

  async hasModel(model: string): Promise<boolean> {
    const { reason } = await testOutcome(this.name, async () => {
      if (!canChat(model, await this.#show(model))) throw noModel(this.vendor)
    })
    return reason !== 'model'
  }

  /** Small models can think until no room is left for the answer, or end with their thoughts. Then they are told not to. */
  async *chat(request: ChatRequest, signal?: AbortSignal): AsyncGenerator<string, void, undefined> {
    let hasText = false
    try {
      for await (const text of this.#answer(request, signal)) {
        hasText ||= text.trim() !== ''
        yield text
      }
    } catch (error) {
      if (!(error instanceof Unanswered) || !this.#canThink(request.model)) throw error
    }
    if (!hasText && this.#canThink(request.model)) yield* this.#answer(request, signal, false)
  }

  #canThink = (model: string) => this.#shown.get(model)?.capabilities?.includes('thinking')

  async *#answer(request: ChatRequest, signal?: AbortSignal, think?: false) {
    const { model, maxTokens = 1000 } = request
    const name = `${this.name} (${model})`
    yield* streamAnswer({
      name,
      server: this.#base,
      request,
      limit: maxTokens,
      answer: ollamaAnswer(name, request.readsCalls),
      signal,
      ask: call => this.#ask(name, request, maxTokens, call, think),
    })
    const loaded = this.#loaded.get(model)
    if (loaded) this.#loaded.set(model, { ...loaded, at: performance.now() })
  }

  async #ask(
    name: string,
    request: ChatRequest,
    maxTokens: number,
    signal: AbortSignal,
    think?: false,
    lack?: Lack,
  ): Promise<Response> {
    const { model } = request
    const shown = await this.#show(model, signal)
    requireRoom(name, request, contextOf(shown))
    const limit = lack?.most ?? within(LIMITED_MS, this.#limits.get(model)) ?? Number.POSITIVE_INFINITY
    let context = Math.min(contextOf(shown), limit)
    if (!hasRoom(request, context)) {
      if (context >= LEAST_CONTEXT && request.hasShorter?.(true)) {
        // The shorter one needn't fail with the same room again.
        if (lack) this.#limits.set(model, { tokens: lack.most, at: performance.now() })
        requireRoom(name, request, context)
      }
      if (context < LEAST_CONTEXT) this.#limits.delete(model)
      if (lack) throw lacksMemory(name, lack.error)
      // There may be more memory by now.
      context = contextOf(shown)
    }
    const thinking = shown.capabilities?.includes('thinking') ? THINKING_TOKENS : 0
    const { roomTokens = maxTokens } = request
    const asked = tokensOf(request)
    const least = asked + roomTokens + thinking
    // With another room than before, the model would be loaded anew.
    const held = (!lack && within(KEPT_MS, this.#loaded.get(model))) || 0
    const num_ctx = Math.max(Math.min(Math.ceil(least / CONTEXT_STEP) * CONTEXT_STEP, context), held)
    // A longer answer would push the instructions out. They are English, which has a twelfth fewer tokens than reckoned.
    const spare = Math.max(0, num_ctx - least + Math.floor(asked / 12))
    const num_predict = (think === false ? 0 : thinking) + Math.min(maxTokens, roomTokens + spare)
    const options = { num_predict, num_ctx }
    try {
      const response = await fetchUnhurried(`${this.#base}/api/chat`, {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ model, messages: withSystemPrompt(request), stream: true, think, options }),
        signal,
      })
      const at = performance.now()
      this.#loaded.set(model, { tokens: num_ctx, at })
      if (lack) this.#limits.set(model, { tokens: lack.most, at })
      else if (num_ctx > limit) this.#limits.delete(model)
      return response
    } catch (error) {
      if ((error as Partial<HttpError>).status === 401) throw signedOut(error as Error)
      if (!LACKS_MEMORY.test(bodyOf(error as Error))) throw error
      this.#loaded.delete(model)
      return this.#ask(name, request, maxTokens, signal, think, {
        most: num_ctx / 2,
        error: error as Error,
      })
    }
  }

  async #show(model: string, signal?: AbortSignal): Promise<Shown> {
    const known = this.#shown.get(model)
    if (known) return known
    const shown = await getJson<Shown>(`${this.#base}/api/show`, {
      json: { model },
      timeoutMs: 10_000,
      signal,
    })
    this.#shown.set(model, shown)
    return shown
  }

  /** The models that can chat; others are installed for other programs. */
  async #askForModels(timeoutMs: number): Promise<ModelInfo[]> {
    const { models = [] } = await getJson<Tags>(`${this.#base}/api/tags`, { timeoutMs })
    const shown = await Promise.all(models.map(({ name }) => this.#show(name).catch((): Shown => ({}))))
    return models.flatMap(({ name, remote_host }, index) => {
      const known = shown[index] ?? {}
      if (!canChat(name, known)) return []
      const contextWindow = contextOf(known)
      const inCloud = Boolean(remote_host) || isNamedCloud(name)
      return [{ id: name, name, contextWindow, supportsStreaming: true, supportsTools: false, inCloud }]
    })
  }
}

const within = (ms: number, room: Room | undefined): number | undefined =>
  room && performance.now() - room.at < ms ? room.tokens : undefined

const lacksMemory = (name: string, cause: Error) =>
  new VendorFailure(
    'other',
    cause.message,
    `There isn’t enough memory for ${name}. Choose a smaller model, or close other programs, then try again.`,
    { cause },
  )

/** Its models in the cloud want that. There is no key, so none is refused. */
const signedOut = (cause: Error) =>
  new VendorFailure(
    'other',
    cause.message,
    'Ollama isn’t signed in. Run “ollama signin” in a terminal, then try again.',
    { cause },
  )

const canChat = (name: string, { capabilities }: Shown): boolean =>
  capabilities?.includes('completion') ?? isChatModel(name)

/** How many tokens the model can hold, under a name that begins with its family's. */
function contextOf({ model_info = {} }: Shown): number {
  const limit = model_info[`${model_info['general.architecture']}.context_length`]
  return typeof limit === 'number' ? limit : CONTEXT_STEP
}

/** Reads the server's answer, in which each line is a record of its own. */
function ollamaAnswer(name: string, readsCalls = false): Answer {
  let over = false
  let isCutOff = false
  let used: Usage | null = null
  return {
    state: () => (over ? 'over' : 'open'),
    earlyEnd: () => (isCutOff ? 'length' : undefined),
    usage: () => used,
    take(line) {
      const piece = parse(line)
      if (piece?.error) throw reportedFailure(name, line, piece.error)
      if (piece?.done) {
        over = true
        used = usageOf(piece.prompt_eval_count, piece.eval_count)
      }
      if (piece?.done_reason === 'length') isCutOff = true
      const { content = '', thinking, tool_calls } = piece?.message ?? {}
      const calls = (readsCalls && tool_calls) || []
      const written = calls.map(
        ({ function: { name, arguments: input } }) =>
          CALL_MARKS.opening + JSON.stringify({ name, arguments: input }) + CALL_MARKS.closing,
      )
      return { text: content + written.join(''), thinking }
    },
  }
}

function parse(line: string): Piece | null {
  try {
    return JSON.parse(line) as Piece | null
  } catch {
    return null
  }
}
