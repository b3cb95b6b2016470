/*
 * Describes each kind of media by its file extension, the models that can make it and the function
 * that does, so that the code which runs requests needs no branch for making each kind.
 */
import type { VideoRequest } from '../../../contract/index.ts'
import { MAKING } from '../../../contract/vendors.ts'
import type { Making } from './currentModel.ts'
import { drawWithGoogle, drawWithOpenAI } from './image.ts'
import { detectAudioGenIntent } from './intents.ts'
import { MOST_SPOKEN, speak } from './speech.ts'
import type { Order } from './vendors.ts'
import { filmWithGoogle } from './video/index.ts'

export interface MediaKind {
  /**
   * Also becomes part of the caller, as in "agent:image", and of error messages.
   */
  readonly name: 'image' | 'audio' | 'video'
  readonly extension: string
  readonly making: Making
  readonly make: (
    order: Order,
    request: VideoRequest,
    onProgress: (message: string) => void,
  ) => Promise<Buffer>
  /** What the user should know about the result, if anything. */
  readonly remark?: (request: VideoRequest) => string
}

export const IMAGE: MediaKind = {
  name: 'image',
  extension: 'png',
  making: MAKING.image,
  // Any vendor other than openai is sent to Google's way of drawing.
  make: (order, { instruction, prompt = instruction }) =>
    order.vendor === 'openai' ? drawWithOpenAI(order, prompt) : drawWithGoogle(order, prompt),
}

export const AUDIO: MediaKind = {
  name: 'audio',
  extension: 'mp3',
  making: MAKING.audio,
  make: (order, request) => speak(order, wordsOf(request)),
  // Starts with a space because it follows "[Generated audio]" in the task's result.
  remark: request =>
    wordsOf(request).length > MOST_SPOKEN
      ? ` Only its first ${MOST_SPOKEN.toLocaleString('en')} characters are spoken. Send the rest by itself.`
      : '',
}

/**
 * A given prompt wins, then the words found in the instruction: 'Say: "A red fox"' gives "A red
 * fox". Otherwise the whole instruction is spoken.
 */
const wordsOf = ({ instruction, prompt }: VideoRequest): string =>
  prompt ?? detectAudioGenIntent(instruction) ?? instruction

export const VIDEO: MediaKind = {
  name: 'video',
  extension: 'mp4',
  making: MAKING.video,
  make: filmWithGoogle,
}
