import type { SuccessResult } from '../../contract/index.ts'
import { forUser } from '../errors/index.ts'

/** What was made, under the name that its kind gives to the bytes, and by whom. */
type Made<Bytes extends string> = { readonly provider: string; readonly model: string } & {
  readonly [Name in Bytes]: Buffer
}

export type ImageMade = Made<'imageBuffer'>
export type SpeechMade = Made<'audioBuffer'>
export type VideoMade = Made<'videoBuffer'> & { readonly durationSeconds: number }

export type ImageGenResult = SuccessResult<ImageMade>
export type SpeechGenResult = SuccessResult<SpeechMade>
export type VideoGenResult = SuccessResult<VideoMade>

/** Whatever fails while something is made becomes an answer. */
export async function resultOf<T extends object>(
  where: string,
  making: () => Promise<T>,
): Promise<SuccessResult<T>> {
  try {
    return { success: true, ...(await making()) }
  } catch (error) {
    return { success: false, error: forUser(error, where) }
  }
}
