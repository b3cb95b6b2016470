import type { ProviderVendor } from '../../../contract/index.ts'
import { address } from '../../addresses/index.ts'

/** Where a vendor's API is reached when the provider has no address of its own. Some need one. */
export const PROVIDER_BASE_URLS: Readonly<Partial<Record<ProviderVendor, string>>> = {
  openai: `${address('openai')}/v1`,
  openrouter: `${address('openrouter')}/api/v1`,
  google: `${address('google-generative')}/v1beta/openai/`,
  deepseek: `${address('deepseek')}/v1`,
  groq: `${address('groq')}/openai/v1`,
  mistral: `${address('mistral')}/v1`,
  xai: `${address('xai')}/v1`,
  perplexity: address('perplexity'),
  together: `${address('together')}/v1`,
  lmstudio: `${address('lmstudio')}/v1`,
  ollama: address('ollama'),
}
