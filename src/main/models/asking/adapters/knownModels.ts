import type { ModelInfo, ProviderVendor } from '../../../../contract/index.ts'
import { VENDORS } from '../../../../contract/vendors.ts'

/** Vendors' lists also name models that can't chat. These words in a name give them away. */
const OTHER_MODELS =
  /embed|whisper|transcri|tts|speech|voice|audio|realtime|image|imagen|dall-e|veo|sora|video|lyria|gemini-omni|moderation|guard|rerank|ocr|babbage|davinci|turbo-instruct/i

/** Whether a model can chat, as far as its name tells. With some servers that is a file's, behind its folders. */
export const isChatModel = (id: string): boolean => !OTHER_MODELS.test(/[^\\/]*[\\/]*$/.exec(id)?.[0] ?? id)

/** Whether a model runs in the cloud though a server on this computer offers it, as far as its name tells. */
export const isNamedCloud = (id: string): boolean => /[:-]cloud$/i.test(id)

/** What is known of a vendor's models without asking it. */
export const getKnownModels = (vendor: ProviderVendor): ModelInfo[] => [...(VENDORS[vendor]?.models ?? [])]
