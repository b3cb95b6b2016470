import type { Agent, ProviderConfig, ProviderVendor } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { getVoiceConfig } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { getAuthor, listAuthors } from '../../records/agents/index.ts'
import { getApiKey } from '../keys/index.ts'
import { getProvider, isRefusing, listProviders, listRemovedProviders } from '../providers/index.ts'
import type { ProviderAdapter } from './adapters/index.ts'
import { CAPABLE_MODELS, type Capability, mediaModels } from './capabilities.ts'
import { countedFor } from './counting.ts'
import { providerRegistry } from './registry.ts'

export interface ProviderResolution {
  readonly config: ProviderConfig
  readonly adapter: ProviderAdapter
  readonly model: string
  readonly skipped: readonly SkippedProvider[]
}

interface SkippedProvider {
  readonly id: string
  readonly vendor: ProviderVendor
  readonly reason: string
}

/** What decides, beside the kind of work, which provider may do it. */
export interface WorkOptions {
  /** Who asks, for the log. */
  readonly caller?: string
  /**
   * Whose work it is: only the providers on the agent's list may do it, or all if the list is empty. Null for what the
   * user has Kaelo and the application itself do.
   */
  readonly agent: Worker | null
  /** Others whose work the request shows. It goes only where theirs may go, too. */
  readonly shows?: readonly Worker[]
  /** The one that the user chose by hand. No other one takes its place. */
  readonly providerId?: string | null
  /** The one of its models that the user chose with it. */
  readonly model?: string
  /** The request must stay on this computer, unless the user is asked when it fails here, and agrees. */
  readonly staysLocal?: boolean
}

/** What tells whose work something is, and so which providers may do what belongs to it. */
export type Whose = Pick<WorkOptions, 'agent' | 'model' | 'providerId' | 'shows'>

/** Those whose work it is, and whose work it shows. */
export type Involved = Pick<WorkOptions, 'agent' | 'shows'>

type Worker = Pick<Agent, 'name'> & {
  /** Absent before the agent is stored. */
  readonly id?: string
  readonly aiPermissions: Pick<Agent['aiPermissions'], 'allowedProviderIds'>
}

interface ResolveOptions extends WorkOptions {
  /** Providers that have failed already, and are passed over. */
  readonly excludeIds?: readonly string[]
}

/**
 * Decides for every kind of work which provider does it: the first that may and can, in the user's order. Without one
 * it fails with a sentence that says what to do.
 */
export function chooseProvider(capability: Capability, options: ResolveOptions): ProviderResolution {
  const chosen = resolveProvider(capability, options)
  if (chosen) return chosen
  throw new ExplainedError(
    `[failover] no ${capability} provider available for '${options.caller ?? 'unknown'}'`,
    whyNone(capability, options),
  )
}

/** As `chooseProvider`, with null in place of a failure. */
export function resolveProvider(capability: Capability, options: ResolveOptions): ProviderResolution | null {
  const { caller = 'unknown' } = options
  if (capability === 'vision') {
    console.log(
      `[resolver] vision capability requested by '${caller}' — no configured provider supports vision input`,
    )
    return null
  }
  const prefix = `[resolver] '${caller}' capability=${capability}:`
  const skipped: SkippedProvider[] = []
  const ready: ProviderConfig[] = []
  for (const config of inOrder(capability)) {
    const { id, vendor } = config
    const reason = reasonToSkip(config, capability, options)
    if (reason) skipped.push({ id, vendor, reason })
    else ready.push(config)
  }
  const config = firstToAnswer(ready)
  const adapter = config && providerRegistry.get(config.id)
  const before = ready.slice(0, config && ready.indexOf(config))
  skipped.push(...before.map(({ id, vendor }) => ({ id, vendor, reason: 'refused its key or lacks credit' })))
  const passedOver = skipped.map(({ vendor, reason }) => `${vendor}:${reason}`).join(', ')
  if (!adapter) {
    console.log(`${prefix} no provider available. Skipped: [${passedOver}]`)
    return null
  }
  const { id, vendor } = config
  if (passedOver) console.log(`${prefix} skipped [${passedOver}] → selected ${vendor} ${id.slice(0, 8)}`)
  const models = mediaModels(capability) ?? CAPABLE_MODELS
  return {
    config,
    adapter: countedFor(options.agent, adapter),
    model: options.model || (models[vendor] ?? config.defaultModel),
    skipped,
  }
}

/** The first provider that isn't known to refuse. One on this computer never gives way to one that costs money. */
function firstToAnswer(ready: readonly ProviderConfig[]): ProviderConfig | undefined {
  const [first] = ready
  if (!first || !isRefusing(first.id)) return first
  return (
    ready.find(({ id, type }) => !isRefusing(id) && (first.type === 'cloud' || type === 'local')) ?? first
  )
}

/** The user's order; for media the better vendor comes first. */
function inOrder(capability: Capability): ProviderConfig[] {
  const vendors = Object.keys(mediaModels(capability) ?? {})
  return listProviders().toSorted((a, b) => vendors.indexOf(a.vendor) - vendors.indexOf(b.vendor))
}

/**
 * Agents whose work may be shown together: all of them, if there is a provider that all may use. Else whoever may not use
 * every provider stands alone.
 */
export function shownTogether(caller: string, agents: readonly Agent[]): (readonly Agent[])[] {
  const apart = agents.filter(isLimited)
  if (apart.length === 0 || resolveProvider('text', { caller, agent: null, shows: agents })) return [agents]
  const others = agents.filter(agent => !apart.includes(agent))
  return [...(others.length > 0 ? [others] : []), ...apart.map(agent => [agent])]
}

function reasonToSkip(
  config: ProviderConfig,
  capability: Capability,
  { providerId, staysLocal, excludeIds, ...work }: ResolveOptions,
): string | null {
  const { id, type } = config
  if (providerId && id !== providerId) return 'not chosen'
  if (isBarred(id, work)) return 'not allowed'
  if (staysLocal && type !== 'local') return 'not on this computer'
  if (excludeIds?.includes(id)) return 'excluded (live-call failure)'
  return reasonNotReady(config, capability) ?? (providerRegistry.get(id) ? null : 'adapter not loaded')
}

function reasonNotReady(
  { id, vendor, type, enabled }: ProviderConfig,
  capability: Capability,
): string | null {
  const models = mediaModels(capability)
  if (!enabled) return 'disabled'
  const isWithout = capability === 'tool-choice' && providerRegistry.get(id)?.selectTool === undefined
  if (isWithout || (models && !models[vendor])) return `no ${capability} support`
  if (type === 'cloud' && !getApiKey(id)) return 'no valid key'
  return null
}

/** Whether only some providers may do the agent's work. */
export const isLimited = ({ aiPermissions }: Pick<Worker, 'aiPermissions'>): boolean =>
  aiPermissions.allowedProviderIds.length > 0

/** Whether a provider may read what the agent does. */
export const mayRead = (providerId: string, worker: Worker): boolean =>
  !isLimited(worker) || isAllowed(worker, providerId)

/** The agents whose work a provider may not read. */
export const keptFrom = (providerId: string): string[] => keptFromSome([providerId])

/** The agents whose work some provider may not read: of these, or of all that can come to read the chief's words. */
export const keptFromSome = (providerIds = readers()): string[] =>
  listAuthors(DEFAULT_WS_ID)
    .filter(author => providerIds.some(id => !mayRead(id, author)))
    .map(({ id }) => id)

/** The providers that are switched on, and the one that speaks. */
function readers(): string[] {
  const { voiceEnabled, voiceApiKeyId } = getVoiceConfig()
  const speaker = voiceEnabled && voiceApiKeyId ? [voiceApiKeyId] : []
  return [...listProviders().flatMap(({ id, enabled }) => (enabled ? id : [])), ...speaker]
}

/** Whether a provider may not do this work, or no longer. */
export const isBarred = (providerId: string, work: Involved): boolean =>
  limited(work).some(worker => !isAllowed(worker, providerId))

/**
 * Of all whose work is involved, those who may not use every provider. What they may is read anew, since it can change
 * while they work.
 */
const limited = ({ agent, shows = [] }: Involved): Worker[] =>
  [...(agent ? [agent] : []), ...shows]
    .map(worker => (worker.id && getAuthor(worker.id)) || worker)
    .filter(isLimited)

/** A removed provider stays on the agent's list, so that the list never becomes empty by itself. */
const isAllowed = ({ aiPermissions }: Worker, id: string): boolean =>
  aiPermissions.allowedProviderIds.includes(id)

/** What the user reads when there is no provider at all for the work. */
const NONE = 'No model provider is ready. Add one, or check its key, in Settings → Providers.'
const NONE_HERE =
  'This was to stay on this computer, and no model here is ready for it. Look at Settings → Providers.'
const NONE_FOR: Readonly<Partial<Record<Capability, string>>> = {
  'image-gen':
    'No connected provider supports image generation yet. Add an OpenAI or Google AI key with image access in ' +
    'Settings → Providers to enable this.',
  tts: 'No connected provider supports audio generation. Add an OpenAI or OpenRouter key in Settings → Providers.',
  'computer-use': 'No Anthropic API key configured — set one in Settings → Providers.',
  'video-gen': 'Video generation requires a Google AI (Gemini) API key. Add it in Settings → Providers.',
}

function whyNone(capability: Capability, { providerId, staysLocal, ...work }: WorkOptions): string {
  const workers = limited(work)
  if (providerId) {
    const barred = workers.find(worker => !isAllowed(worker, providerId))
    const state = barred ? `is not among the providers of ${barred.name}` : stateOf(providerId, capability)
    return `${nameOf(providerId)} ${state}. Choose another provider for this, or look at Settings → Providers.`
  }
  if (staysLocal && resolveProvider(capability, work)) return NONE_HERE
  const [first, ...others] = workers
  if (!first) return NONE_FOR[capability] ?? NONE
  const shared = first.aiPermissions.allowedProviderIds.filter(id =>
    others.every(other => isAllowed(other, id)),
  )
  const names = [...new Set(workers.map(({ name }) => name))].join(' and ')
  if (shared.length === 0) {
    return `${names} may use no provider in common. Allow them the same one in Settings → Agents.`
  }
  const states = shared.map(id => `${nameOf(id)} ${stateOf(id, capability)}`)
  return (
    `None of the providers that ${names} may use is ready for this: ${states.join(', ')}. ` +
    `Look at Settings → Providers, or allow ${names} another one in Settings → Agents.`
  )
}

const nameOf = (id: string): string =>
  (getProvider(id) ?? listRemovedProviders().find(removed => removed.id === id))?.name ?? 'A provider'

/** Why a provider can't do the work, as it follows its name. */
function stateOf(id: string, capability: Capability): string {
  const config = getProvider(id)
  if (!config) return 'was removed'
  const reason = reasonNotReady(config, capability)
  if (reason === 'disabled') return 'is switched off'
  if (reason === 'no valid key') return 'has no key that can be read'
  return reason ? "can't do this kind of work" : 'is not loaded'
}
