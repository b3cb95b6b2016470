import type { ModelInfo, ProviderVendor } from '../../../contract/index.ts'
import { VENDORS } from '../../../contract/vendors.ts'

/** What lists name beside the models that can chat. */
const OTHER_MODELS =
  /embed|whisper|transcri|tts|speech|voice|audio|realtime|image|imagen|dall-e|veo|sora|video|lyria|gemini-omni|moderation|guard|rerank|ocr|babbage|davinci|turbo-instruct/i

/** As far as its name tells. */
export const isChatModel = (id: string): boolean => !OTHER_MODELS.test(id)

/** What is known of a vendor's models without asking it. */
export const getKnownModels = (vendor: ProviderVendor): ModelInfo[] => [...(VENDORS[vendor]?.models ?? [])]
