/*
 * Decides from the wording of an instruction whether it asks for a picture, speech or a video, by
 * patterns alone. The three detectors are independent, so one instruction can match several, and
 * the order in which to ask them is the caller's matter. The one for speech also extracts the
 * text, and the one for video also settles source, length and shape.
 */
import type { ArtifactSummary, VideoGenIntent } from '../../contract/index.ts'

const IMAGE = [
  /\b(generate|create|make|draw|design|produce|render)\b.{0,30}\b(image|picture|photo|logo|artwork|illustration|drawing|graphic|icon)\b/,
  /(^| )(draw|illustrate|sketch) /,
]

export function detectImageGenIntent(instruction: string): boolean {
  // The patterns have no "i" flag and rely on this lower-casing.
  const text = instruction.toLowerCase()
  return IMAGE.some(pattern => pattern.test(text))
}

/** What follows one of these, without its quotation marks, is the text to speak. The first that matches decides. */
const SPEECH = [
  'narrate|read aloud|speak|say|voice|text to speech|tts|convert to (?:speech|audio)',
  '(?:generate|create|produce) (?:audio|speech|narration) (?:for|of)',
  '(?:make|create) (?:a )?(?:voice|audio) (?:version|recording) of',
].map(trigger => new RegExp(`\\b(?:${trigger})[:\\s]+["']?(.+?)["']?$`, 'i'))

const SPEAK_ALL = /\b(narrate this|read this aloud|speak this|voice this)\b/i

/** The text to speak, or null when the instruction asks for no speech. */
export function detectAudioGenIntent(instruction: string): string | null {
  for (const pattern of SPEECH) {
    // 'Say: "Good morning"' gives "Good morning": the lazy group leaves the closing quotation mark
    // to the end of the pattern.
    const text = pattern.exec(instruction)?.[1]
    if (text) return text.trim()
  }
  // "Read this aloud: Good morning" matches none of the patterns above, so the whole instruction
  // is returned.
  return SPEAK_ALL.test(instruction) ? instruction : null
}

const ANIMATION =
  /animate|bring to life|make this image move|turn (this |the )?image into (a )?video|image to video|convert (this |the )?image to video|create (a )?video from (this |the )?image/
const MAKE = /generate|create|make|produce|render|shoot|film/
const VIDEO = /video|clip|short film/
const LENGTH = /(\d+)\s*(?:second|sec|s)\b/

/** A picture is animated only when there is a recent one. */
export function detectVideoGenIntent(
  instruction: string,
  recentImageArtifacts: readonly Pick<ArtifactSummary, 'filePath'>[],
): VideoGenIntent | null {
  const text = instruction.toLowerCase()
  // Only the first entry is looked at, so the caller's order decides which picture is animated.
  const image = recentImageArtifacts[0]
  if (image && ANIMATION.test(text)) {
    return {
      type: 'image-to-video',
      prompt: instruction,
      sourceImagePath: image.filePath,
      durationSeconds: 8,
      aspectRatio: '16:9',
    }
  }
  // Reached without a picture too: "create a video from this image" then becomes a text-to-video
  // request, whereas "animate this" gives null.
  if (!MAKE.test(text) || !VIDEO.test(text)) return null
  const seconds = Number(LENGTH.exec(text)?.[1] ?? 8)
  // The length is held between 4 and 8: "a 2s clip" gives 4, "a 6s clip" 6 and "a 20s clip" 8.
  return {
    type: 'text-to-video',
    prompt: instruction,
    durationSeconds: Math.min(Math.max(seconds, 4), 8),
    aspectRatio: shapeOf(text),
  }
}

function shapeOf(text: string): VideoGenIntent['aspectRatio'] {
  // Tested first, so "instagram reels" is 9:16 and not 1:1.
  if (/vertical|portrait|tiktok|reels/.test(text)) return '9:16'
  return /square|instagram/.test(text) ? '1:1' : '16:9'
}
