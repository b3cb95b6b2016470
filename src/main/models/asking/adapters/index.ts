export { AnthropicAdapter } from './anthropic.ts'
export { PROVIDER_BASE_URLS } from './baseUrls.ts'
export { isTooLong } from './failures.ts'
export { getKnownModels } from './knownModels.ts'
export { OllamaAdapter } from './ollama.ts'
export { OpenAICompatibleAdapter } from './openAICompatible.ts'
export { isUnanswered } from './stream.ts'
export type {
  ChatMessage,
  ChatRequest,
  EarlyEnd,
  ProviderAdapter,
  ToolSelection,
  Usage,
} from './types.ts'
