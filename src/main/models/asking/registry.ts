import type { ProviderConfig, ProviderVendor } from '../../../contract/index.ts'
import { VENDORS } from '../../../contract/vendors.ts'
import { isNear } from '../../frame/http/index.ts'
import { getApiKey } from '../keys/index.ts'
import { ANTHROPIC_VENDORS, correctTypes, listProviders, updateProvider } from '../providers/index.ts'
import {
  AnthropicAdapter,
  OllamaAdapter,
  OpenAICompatibleAdapter,
  PROVIDER_BASE_URLS,
  type ProviderAdapter,
} from './adapters/index.ts'
import { withCurrentModel } from './currentModel.ts'
import { withRefusals } from './refusing.ts'

type AdapterConfig = Pick<ProviderConfig, 'id' | 'vendor' | 'baseUrl' | 'defaultModel'>

function adapterOf({ id, vendor, baseUrl }: AdapterConfig, newKey?: string): ProviderAdapter {
  if (vendor === 'ollama') return new OllamaAdapter(id, baseUrl)
  const key = newKey ?? (() => getApiKey(id))
  if (ANTHROPIC_VENDORS.includes(vendor)) return new AnthropicAdapter(id, key)
  return new OpenAICompatibleAdapter(id, vendor, key, baseUrl)
}

/** The adapters of the providers in use, in the order of their registration. */
export class ProviderRegistry {
  readonly #adapters = new Map<string, ProviderAdapter>()

  register(adapter: ProviderAdapter): void {
    this.#adapters.set(adapter.id, adapter)
  }

  unregister(id: string): void {
    this.#adapters.delete(id)
  }

  get(id: string): ProviderAdapter | undefined {
    return this.#adapters.get(id)
  }

  list(): ProviderAdapter[] {
    return [...this.#adapters.values()]
  }

  hasAny(): boolean {
    return this.#adapters.size > 0
  }

  getFirst(): ProviderAdapter | undefined {
    return this.list()[0]
  }

  getByVendor(vendor: ProviderVendor): ProviderAdapter | undefined {
    return this.list().find(adapter => adapter.vendor === vendor)
  }

  /** A new adapter with the key as it is stored now, or with another one to be tried; it is not registered yet. */
  buildAdapter(config: AdapterConfig, newKey?: string): ProviderAdapter {
    const adapter = withCurrentModel(adapterOf(config, newKey), config.defaultModel)
    return newKey === undefined && config.id ? withRefusals(adapter, config.baseUrl) : adapter
  }

  /**
   * Has each vendor asked at its own address again. A backup can come from somebody else, and the user's key would go
   * wherever that names. Models that run in the user's own network stay where they are.
   */
  resetAddresses(): void {
    for (const { id, vendor, baseUrl } of listProviders()) {
      const own = PROVIDER_BASE_URLS[vendor] ?? null
      if (VENDORS[vendor]?.local && isNear(URL.parse(baseUrl ?? '')?.hostname ?? '')) continue
      if (VENDORS[vendor]?.address && baseUrl !== own) updateProvider(id, { baseUrl: own })
    }
  }

  loadFromStorage(): void {
    correctTypes()
    for (const config of listProviders()) {
      if (config.enabled) this.register(this.buildAdapter(config))
    }
    console.log(`[ProviderRegistry] Loaded ${this.#adapters.size} provider(s)`)
  }

  /** The adapters whose vendors answer right now. */
  async getAvailable(): Promise<ProviderAdapter[]> {
    const adapters = this.list()
    const answers = await Promise.allSettled(adapters.map(adapter => adapter.isAvailable()))
    return adapters.filter((_, index) => {
      const answer = answers[index]
      return answer?.status === 'fulfilled' && answer.value
    })
  }
}

export const providerRegistry = new ProviderRegistry()
