/*
 * Describes pictures, speech and video in one common shape, so that a request can be run without
 * knowing which of them it makes. A caller first asks a kind for its providers, shows noProvider
 * if there are none, and otherwise passes them to generate. Each generate translates the request
 * for its own maker and puts the resulting bytes under one common name.
 */
import type { SuccessResult, VideoRequest } from '../../contract/index.ts'
import { generateImage } from './image.ts'
import { detectAudioGenIntent } from './intents.ts'
import { firstKeyedProvider, type KeyedProvider, keyedProviders } from './keys.ts'
import { generateAudio } from './speech.ts'
import { generateVideoWithVeo } from './video/index.ts'

export interface Media {
  readonly bytes: Buffer
  readonly provider: string
  readonly model: string
  readonly durationSeconds?: number
}

export interface MediaKind {
  readonly name: 'image' | 'audio' | 'video'
  readonly extension: string
  /** The providers that can make it, as far as they have a key. */
  readonly findProviders: () => KeyedProvider[]
  /** What the user reads when there is none. */
  readonly noProvider: string
  /**
   * An expected failure is returned as a result with success false, not thrown.
   */
  readonly generate: (
    request: VideoRequest,
    providers: readonly KeyedProvider[],
    onProgress: (message: string) => void,
  ) => Promise<SuccessResult<Media>>
}

export const IMAGE: MediaKind = {
  name: 'image',
  extension: 'png',
  // The order of the names here gives no preference: the list keeps the user's order, and
  // generateImage picks OpenAI first by itself.
  findProviders: () => keyedProviders('openai', 'google'),
  noProvider:
    'No connected provider supports image generation yet. Add an OpenAI or Google AI key with image access in ' +
    'Settings → Providers to enable this.',
  async generate({ instruction }, providers) {
    const image = await generateImage(instruction, providers)
    // The spread carries provider and model along, which the artifact needs; a failure passes
    // through unchanged.
    return image.success ? { ...image, bytes: image.imageBuffer } : image
  },
}

export const AUDIO: MediaKind = {
  name: 'audio',
  extension: 'mp3',
  findProviders: () => keyedProviders('openai', 'openrouter'),
  noProvider:
    'No connected provider supports audio generation. Add an OpenAI or OpenRouter key in Settings → Providers.',
  async generate({ instruction }, providers) {
    // Only the words to be spoken are sent, without the "say" or "narrate" before them; if none
    // are found, the whole instruction is spoken.
    const speech = await generateAudio(detectAudioGenIntent(instruction) ?? instruction, providers)
    return speech.success ? { ...speech, bytes: speech.audioBuffer } : speech
  },
}

export const VIDEO: MediaKind = {
  name: 'video',
  extension: 'mp4',
  // Holds one provider at most. If the user's first Google provider has no key, the list is empty
  // even when a later one has.
  findProviders: () => firstKeyedProvider('google'),
  noProvider:
    'Video generation requires a Google AI (Gemini) API key with Veo access. Add it in Settings → Providers.',
  async generate(request, [google], onProgress) {
    const { instruction: prompt, sourceImagePath: imageUrl, durationSeconds, aspectRatio } = request
    const options = { prompt, imageUrl, durationSeconds, aspectRatio }
    // runMediaRequest stops at an empty list, so google is set when the call comes from there.
    const video = await generateVideoWithVeo(google?.apiKey ?? '', options, onProgress)
    return video.success ? { ...video, bytes: video.videoBuffer } : video
  },
}
