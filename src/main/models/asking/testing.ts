import type { BrowserWindow } from 'electron'
import type { ConsentRequired, ProviderConfig, ProviderVendor } from '../../../contract/index.ts'
import { setMainWindow } from '../../frame/window/index.ts'
import { setApiKey } from '../keys/index.ts'
import { addProvider, LOCAL_VENDORS, listProviders, removeProvider } from '../providers/index.ts'
import { providerRegistry } from './registry.ts'

interface Setup {
  readonly vendor: ProviderVendor
  readonly enabled?: boolean
  readonly key?: string
  /** Where the vendor is asked, as a fake one says. */
  readonly baseUrl?: string
}

/** For a unit's test: the user's providers from now on, in this order. */
export function setProviders(...setups: readonly Setup[]): ProviderConfig[] {
  for (const { id } of listProviders()) {
    removeProvider(id)
    providerRegistry.unregister(id)
  }
  return addProviders(...setups)
}

/** As `setProviders`, beside those that are there. */
export function addProviders(...setups: readonly Setup[]): ProviderConfig[] {
  return setups.map(({ vendor, enabled = true, key = 'key', baseUrl }) => {
    const type = LOCAL_VENDORS.includes(vendor) ? 'local' : 'cloud'
    const config = addProvider({
      vendor,
      name: `My ${vendor}`,
      type,
      defaultModel: '',
      enabled,
      baseUrl,
    })
    if (key && type === 'cloud') setApiKey(config.id, key)
    providerRegistry.register(providerRegistry.buildAdapter(config))
    return config
  })
}

/** Every question that reaches the main window from now on. */
export function watchQuestions(
  onQuestion: (question: ConsentRequired) => void = () => {},
): ConsentRequired[] {
  const questions: ConsentRequired[] = []
  const send = (_channel: string, question: ConsentRequired) => {
    questions.push(question)
    onQuestion(question)
  }
  const isDestroyed = () => false
  setMainWindow({ isDestroyed, webContents: { isDestroyed, send } } as unknown as BrowserWindow)
  return questions
}
