import type { ModelInfo, ProviderTest } from '../../../contract/index.ts'
import { ExplainedError, forUser } from '../../errors/index.ts'
import { getJson, refusal, send } from '../../http/index.ts'
import { PROVIDER_BASE_URLS } from './baseUrls.ts'
import { withSystemPrompt } from './messages.ts'
import { type Answer, silenceLimit, streamAnswer } from './stream.ts'
import type { ChatRequest, ProviderAdapter } from './types.ts'

interface Tags {
  readonly models?: readonly { readonly name: string }[]
}

interface Piece {
  readonly message?: { readonly content?: string }
  readonly done?: boolean
  readonly done_reason?: string
  readonly error?: string
}

export class OllamaAdapter implements ProviderAdapter {
  readonly id: string
  readonly vendor = 'ollama'
  readonly name = 'Ollama'
  readonly type = 'local'
  readonly #base: string

  constructor(id: string, baseUrl?: string | null) {
    this.id = id
    this.#base = (baseUrl || PROVIDER_BASE_URLS.ollama || '').replace(/\/$/, '')
  }

  async listModels(): Promise<ModelInfo[]> {
    try {
      const { models = [] } = await getJson<Tags>(`${this.#base}/api/tags`, { timeoutMs: 5000 })
      return models.map(({ name }) => ({
        id: name,
        name,
        contextWindow: 8192,
        supportsStreaming: true,
        supportsTools: false,
      }))
    } catch {
      return []
    }
  }

  async isAvailable(): Promise<boolean> {
    return (await this.probe()).available
  }

  async probe(): Promise<ProviderTest> {
    try {
      await getJson(`${this.#base}/api/tags`, { timeoutMs: 3000 })
      return { available: true }
    } catch (error) {
      return { available: false, error: `${forUser(error, 'ollama')} Is Ollama running?` }
    }
  }

  chat(request: ChatRequest, signal?: AbortSignal) {
    const { maxTokens = 1000 } = request
    return streamAnswer({
      name: this.name,
      answer: ollamaAnswer(),
      onCutOff: () => request.onCutOff?.(maxTokens),
      signal,
      ask: call => this.#ask(request, maxTokens, call),
    })
  }

  async #ask(request: ChatRequest, maxTokens: number, signal: AbortSignal): Promise<Response> {
    const address = `${this.#base}/api/chat`
    const { model } = request
    const response = await send(address, {
      json: { model, messages: withSystemPrompt(request), stream: true, options: { num_predict: maxTokens } },
      timeoutMs: silenceLimit(),
      signal,
    })
    if (response.ok) return response
    const { status, statusText } = response
    const { message } = refusal(address, status, await response.text())
    throw new ExplainedError(`Ollama ${status}: ${statusText}`, message)
  }
}

/** One JSON record a line. */
function ollamaAnswer(): Answer {
  let over = false
  let isCutOff = false
  return {
    state: () => (over ? 'over' : 'open'),
    isCutOff: () => isCutOff,
    take(line) {
      const piece = parse(line)
      if (piece?.error) throw new ExplainedError(piece.error, `Ollama could not answer: ${piece.error}`)
      if (piece?.done) over = true
      if (piece?.done_reason === 'length') isCutOff = true
      return piece?.message?.content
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
