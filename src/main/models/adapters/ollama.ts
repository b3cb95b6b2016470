import type { ModelInfo, ProviderTest } from '../../../contract/index.ts'
import { getJson, refusal, send } from '../../http/index.ts'
import { ExplainedError, forUser } from '../../messages/index.ts'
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
    return streamAnswer({
      name: this.name,
      answer: ollamaAnswer(),
      signal,
      ask: call => this.#ask(request, call),
    })
  }

  async #ask(request: ChatRequest, signal: AbortSignal): Promise<Response> {
    const address = `${this.#base}/api/chat`
    const { model, maxTokens = 1000 } = request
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
  return {
    state: () => (over ? 'over' : 'open'),
    take(line) {
      const piece = parse(line)
      if (piece?.error) throw new ExplainedError(piece.error, `Ollama could not answer: ${piece.error}`)
      if (piece?.done) over = true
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
