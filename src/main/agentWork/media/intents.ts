import type { ArtifactSummary, VideoGenIntent } from '../../../contract/index.ts'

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

const PICTURE = '(?:image|picture|photo|drawing)'
/** Asks to animate a picture that exists. To animate "a fox" means to make something new. */
const ANIMATION = new RegExp(
  [
    '\\banimate\\b(?! an? )',
    'bring (?:(?:this|that|it|the|my)\\b.*)?to life',
    `make (?:this|that|the|my) ${PICTURE} move`,
    `(?:turn|convert) (?:this |that |the |my )?${PICTURE} (?:in)?to (?:a )?video`,
    `create (?:a )?video from (?:this |that |the |my )?${PICTURE}`,
    `${PICTURE} to video`,
  ].join('|'),
)
const MAKE = /generate|create|make|produce|render|shoot|film/
const VIDEO = /video|clip|short film/
const LENGTH = /(\d+)[\s-]*(?:seconds?|secs?|s)\b/

export const asksForAnimation = (instruction: string): boolean => ANIMATION.test(instruction.toLowerCase())

/** The length and shape of a video, from the words of the request. */
export function videoForm(instruction: string): Pick<VideoGenIntent, 'durationSeconds' | 'aspectRatio'> {
  const text = instruction.toLowerCase()
  const seconds = Number(LENGTH.exec(text)?.[1] ?? 8)
  return { durationSeconds: Math.min(Math.max(seconds, 4), 8), aspectRatio: shapeOf(text) }
}

/** Whether an instruction asks for a video. A picture is animated only when there is a recent one. */
export function detectVideoGenIntent(
  instruction: string,
  recentImageArtifacts: readonly Pick<ArtifactSummary, 'filePath'>[],
): VideoGenIntent | null {
  const image = recentImageArtifacts[0]
  const video = { prompt: instruction, ...videoForm(instruction) }
  if (image && asksForAnimation(instruction)) {
    return { type: 'image-to-video', sourceImagePath: image.filePath, ...video }
  }
  const text = instruction.toLowerCase()
  return MAKE.test(text) && VIDEO.test(text) ? { type: 'text-to-video', ...video } : null
}

function shapeOf(text: string): VideoGenIntent['aspectRatio'] {
  if (/vertical|portrait|tiktok|reels|9:16/.test(text)) return '9:16'
  return /square|instagram|1:1/.test(text) ? '1:1' : '16:9'
}
