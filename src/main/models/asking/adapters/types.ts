import type {
  MCPTool,
  ModelInfo,
  ProviderTest,
  ProviderType,
  ProviderVendor,
} from '../../../../contract/index.ts'

export interface ChatMessage {
  readonly role: 'user' | 'assistant' | 'system'
  readonly content: string
}

export interface Usage {
  readonly inputTokens: number
  readonly outputTokens: number
}

/** Why an answer ended in the middle: it may not grow longer, the vendor declined to go on, or its context is full. */
export type EarlyEnd = 'length' | 'refused' | 'full'

export interface ChatRequest {
  readonly model: string
  /** Those of the role "system" are left out: `systemPrompt` takes their place. */
  readonly messages: readonly ChatMessage[]
  readonly systemPrompt?: string
  /**
   * The words with which those parts of the system prompt begin that change, each more often than the one before it. The
   * last is true only now. All before it is mostly the same to the letter, so that a vendor can reuse it, and the
   * conversation so far.
   */
  readonly changesFrom?: readonly string[]
  readonly maxTokens?: number
  /**
   * Whether the caller has a shorter one. That is asked before a model gets less room for its thoughts (`isForThoughts`), and
   * `isAgain` where one that was shortened before may be shortened further.
   */
  readonly hasShorter?: ((isAgain?: boolean, isForThoughts?: boolean) => boolean) | undefined
  /** How many tokens of the answer a model on this computer must at least have room for. Little when absent. */
  readonly leastTokens?: number
  /**
   * For how long an answer a model on this computer gets room at least, if not for the longest. It is loaded anew where the
   * request before this one had another room.
   */
  readonly roomTokens?: number
  /** Only a model that runs on this computer may read it. */
  readonly staysLocal?: boolean | undefined
  /** Tools that the vendor itself runs, such as its web search. */
  readonly tools?: readonly { readonly type: string; readonly name: string }[]
  /** The model's thinking as it streams; an empty text with `done` ends it. */
  readonly onThinking?: (text: string, done: boolean) => void
  /** All text so far was no answer, and the answer begins now. */
  readonly onNewAnswer?: () => void
  /**
   * Some models call tools that they weren't offered. Whoever can read a call gets it as text, between the tags of `CALL_MARKS`.
   * For all others it is no answer.
   */
  readonly readsCalls?: boolean
  /**
   * Called once for each answer, also for one that broke off. Null if the vendor doesn't say: that is unknown, not
   * zero.
   */
  readonly onUsage?: (usage: Usage | null) => void
  /** Called after the last text of an answer that ends in the middle, with the tokens that it might have had. */
  readonly onCutOff?: (limit: number, why: EarlyEnd) => void
  /** The answer was written from what a search of the web has found: the addresses of these pages. */
  readonly onSearched?: (found: readonly string[]) => void
  /** The model that answers, if the vendor doesn't have the one that was asked for. */
  readonly onOtherModel?: (model: string) => void
}

/** How long the choice of a tool with its input may be, which can hold a whole letter. */
export const CHOICE_TOKENS = 4000

export interface ToolSelection {
  readonly toolName: string
  readonly toolInput: Readonly<Record<string, unknown>>
}

/** One configured provider, asked the same way whatever its vendor. Any number of calls may run at once. */
export interface ProviderAdapter {
  readonly id: string
  readonly vendor: ProviderVendor
  readonly name: string
  readonly type: ProviderType
  /** The models that can chat. Never fails: without an answer, it is the vendor's known models. */
  listModels(): Promise<ModelInfo[]>
  /** Whether the provider would answer now. Never fails. */
  isAvailable(): Promise<boolean>
  /**
   * The answer's text as it arrives. An answer that breaks off, or whose vendor falls silent, fails; it never just ends.
   */
  chat(request: ChatRequest, signal?: AbortSignal): AsyncGenerator<string, void, undefined>
  /** The tool and its input that the model takes for the task, if any. */
  selectTool?(
    tools: readonly MCPTool[],
    instruction: string,
    model: string,
    signal?: AbortSignal,
    onUsage?: ChatRequest['onUsage'],
  ): Promise<ToolSelection | null>
  /** As `isAvailable`, and says what stood in the way. */
  probe(): Promise<ProviderTest>
  /** Asks the vendor itself. False only if it says so, and not if it can't be reached. */
  hasModel(model: string): Promise<boolean>
}
