import type { ArtifactSummary, VideoGenIntent } from '../../../contract/index.ts'
import { pictureMeant } from './video/picture.ts'

const IMAGE = [
  /\b(generate|create|make|draw|design|produce|render)\b.{0,30}\b(image|picture|photo|logo|artwork|illustration|drawing|graphic|icon)\b/,
  /(^| )(draw|illustrate|sketch) /,
]

export function detectImageGenIntent(instruction: string): boolean {
  const text = instruction.toLowerCase()
  return IMAGE.some(pattern => pattern.test(text))
}

const OF =
  '(?:generate|create|produce|make) (?:an? )?(?:audio|speech|narration|voice)(?: version| recording)?'

/**
 * How instructions for speech begin. Such words are only removed from the beginning: further on, they belong to the
 * text that is to be heard.
 */
const TRIGGERS = [
  // "Say in a calm voice: …", but not "Say it is 10:30".
  `(?:narrate|read|speak|say|voice|text to speech|tts|convert to|${OF})\\b[^:\\n]{0,40}:(?=[\\s"'“])`,
  `(?:narrate|read aloud|speak|say|convert to (?:speech|audio)|${OF} (?:for|of))\\s`,
].map(trigger => new RegExp(`^\\s*(?:please )?${trigger}\\s*["'“]?(.+?)["'”]?\\s*$`, 'is'))

const SPEAK_ALL = /\b(narrate this|read this aloud|speak this|voice this)\b/i

/** The text to speak, or null when the instruction asks for no speech. */
export function detectAudioGenIntent(instruction: string): string | null {
  const [afterColon, afterVerb] = TRIGGERS.map(trigger => trigger.exec(instruction)?.[1])
  return afterColon ?? (SPEAK_ALL.test(instruction) ? instruction : (afterVerb ?? null))
}

const MAKE = /generate|create|make|produce|render|shoot|film/
const VIDEO = /video|clip|short film/
const LENGTH = /(\d+)[\s-]*(?:seconds?|secs?|s)\b/

type VideoForm = Pick<VideoGenIntent, 'durationSeconds' | 'aspectRatio'>

export const USUAL_FORM: VideoForm = { durationSeconds: 8, aspectRatio: '16:9' }

/** What the words of a request say of a video's length and shape. */
export function videoForm(instruction: string): Partial<VideoForm> {
  const text = instruction.toLowerCase()
  const seconds = LENGTH.exec(text)?.[1]
  const aspectRatio = shapeIn(text)
  return {
    ...(seconds && { durationSeconds: Math.min(Math.max(Number(seconds), 4), 8) }),
    ...(aspectRatio && { aspectRatio }),
  }
}

/** Whether an instruction asks for a video. */
export function detectVideoGenIntent(
  instruction: string,
  recentImageArtifacts: readonly Pick<ArtifactSummary, 'filePath' | 'agentName' | 'taskText'>[],
): VideoGenIntent | null {
  const video = { prompt: instruction, ...USUAL_FORM, ...videoForm(instruction) }
  const image = pictureMeant(instruction, recentImageArtifacts)
  if (image) return { type: 'image-to-video', sourceImagePath: image.filePath, ...video }
  const text = instruction.toLowerCase()
  return MAKE.test(text) && VIDEO.test(text) ? { type: 'text-to-video', ...video } : null
}

function shapeIn(text: string): VideoForm['aspectRatio'] | undefined {
  if (/vertical|portrait|tiktok|reels|9:16/.test(text)) return '9:16'
  if (/square|instagram|1:1/.test(text)) return '1:1'
  return /horizontal|16:9/.test(text) ? '16:9' : undefined
}
