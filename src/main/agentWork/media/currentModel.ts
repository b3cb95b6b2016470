import { MEDIA_MODELS } from '../../../contract/vendors.ts'
import { address } from '../../frame/addresses/index.ts'
import { VendorFailure } from '../../models/asking/index.ts'
import { fetchRecord, googleAddress, type MediaVendor, type Order } from './vendors.ts'

/** What the names of models have in them, by what the models make. */
const NAMES = {
  'image-gen': /image/i,
  'video-gen': /omni|video|veo/i,
  tts: /tts|speech/i,
} as const

export type Making = keyof typeof NAMES

const bearer = (key: string) => ({ authorization: `Bearer ${key}` })

/** Where each vendor lists its models. */
const LISTS: Readonly<
  Record<MediaVendor, (key: string) => { url: string; headers?: Record<string, string> }>
> = {
  openai: key => ({ url: `${address('openai')}/v1/models`, headers: bearer(key) }),
  openrouter: key => ({
    url: `${address('openrouter')}/api/v1/models?output_modalities=speech`,
    headers: bearer(key),
  }),
  google: key => ({ url: googleAddress('models', key, { pageSize: '1000' }) }),
}

/** By the name of a model that has ended: the one that answers in its place. */
const successors = new Map<string, string>()

/** Who has made a model, where a vendor offers those of many: "x-ai/" in "x-ai/grok-voice-tts-1.0". */
const makerOf = (model: string) => model.slice(0, model.indexOf('/') + 1)

/**
 * Has a vendor make something with the model that is known for it. Where that has ended, the first one of the same
 * maker that the vendor lists for the purpose takes its place, and keeps it while the application runs. Others would
 * have other voices.
 */
export async function makeWithCurrentModel(
  making: Making,
  asked: Omit<Order, 'model'>,
  make: (order: Order) => Promise<Buffer>,
): Promise<{ bytes: Buffer; model: string }> {
  const models: Readonly<Partial<Record<MediaVendor, string>>> = MEDIA_MODELS[making]
  const known = models[asked.vendor] ?? ''
  const model = successors.get(known) ?? known
  try {
    return { bytes: await make({ ...asked, model }), model }
  } catch (error) {
    const others = isModelGone(error) ? await listed(making, asked).catch(() => []) : []
    const other = others.find(id => id !== model && makerOf(id) === makerOf(model))
    if (!other) throw error
    const bytes = await make({ ...asked, model: other })
    successors.set(known, other)
    return { bytes, model: other }
  }
}

export const isModelGone = (error: unknown): boolean =>
  error instanceof VendorFailure && error.fault === 'model'

interface Listing {
  readonly data?: readonly { readonly id: string }[]
  readonly models?: readonly { readonly name: string }[]
}

async function listed(making: Making, { vendor, apiKey, signal }: Omit<Order, 'model'>): Promise<string[]> {
  const { url, headers } = LISTS[vendor](apiKey)
  const { data = [], models = [] } = await fetchRecord<Listing>(url, { service: vendor, headers, signal })
  const ids = [...data.map(({ id }) => id), ...models.map(({ name }) => name.replace('models/', ''))]
  return ids.filter(id => NAMES[making].test(id))
}
