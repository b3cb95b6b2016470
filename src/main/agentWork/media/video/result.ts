/*
 * Turns the response of a finished operation into the bytes of a video. Data that comes inline is
 * decoded from base64, and an address is downloaded, with one more attempt if the first fails or
 * brings something else than a video. Both ways end in `checked`, so a caller gets a valid video
 * or an error. The `Order` goes along to each request, where it supplies the key, the model and
 * the signal that can stop the work.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { address } from '../../../frame/addresses/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { isValidVideoBuffer } from '../formats.ts'
import { fetchWhole, type Order } from '../vendors.ts'
import { pollInterval } from './pause.ts'

interface Clip {
  readonly bytesBase64Encoded?: string
  readonly uri?: string
  readonly video?: { readonly bytesBase64Encoded?: string; readonly uri?: string }
}

interface Part {
  readonly fileData?: { readonly fileUri?: string }
  readonly inlineData?: { readonly data?: string }
}

/** A finished operation's response, in any of the forms that Google's models give it. */
export interface VideoResponse {
  readonly candidates?: readonly { readonly content?: { readonly parts?: readonly Part[] } }[]
  readonly videos?: readonly Clip[]
  readonly predictions?: readonly Clip[]
  readonly generateVideoResponse?: { readonly generatedSamples?: readonly Clip[] }
}

/** The video of a finished operation, downloaded where the response only names its address. */
export async function videoOf(
  response: VideoResponse,
  order: Order,
  onProgress: (message: string) => void,
): Promise<Buffer> {
  const parts = response.candidates?.[0]?.content?.parts ?? []
  // An empty string counts as missing here, so a part without usable data is passed over in favour
  // of a later one.
  const part = parts.find(({ fileData, inlineData }) => fileData?.fileUri || inlineData?.data)
  if (part?.fileData?.fileUri) {
    onProgress('Downloading video...')
    return checked(
      await downloadTwice(part.fileData.fileUri, order),
      bytes => `Downloaded file is not valid video data (${bytes.length} bytes): ${beginning(bytes, 80)}`,
    )
  }
  if (part?.inlineData?.data) {
    return checked(
      Buffer.from(part.inlineData.data, 'base64'),
      bytes => `Inline video data is not valid (${bytes.length} bytes)`,
    )
  }

  // An empty list gives undefined at index 0, so `videos: []` falls through to `predictions`. A
  // first clip that holds nothing does not.
  const clip =
    response.videos?.[0] ?? response.predictions?.[0] ?? response.generateVideoResponse?.generatedSamples?.[0]
  const encoded = clip?.bytesBase64Encoded || clip?.video?.bytesBase64Encoded
  if (encoded) {
    // Checked before the progress message, so that bad data is never announced as ready.
    const video = checked(
      Buffer.from(encoded, 'base64'),
      bytes => `Base64 video data is not valid (${bytes.length} bytes): ${beginning(bytes, 80)}`,
    )
    onProgress('Video ready — saving...')
    return video
  }
  const uri = clip?.video?.uri || clip?.uri
  if (uri) return videoAt(uri, order, onProgress)
  // Only the names of the fields go into the message, not their values, which could be a whole
  // video.
  const keys = Object.keys(response).join(', ')
  throw new ExplainedError(`Unrecognized video data format in completed operation. Response keys: ${keys}`)
}

/**
 * Downloads a video that has been made. If that fails the error names its address, since the video has been paid for.
 */
export async function videoAt(
  uri: string,
  order: Order,
  onProgress: (message: string) => void,
): Promise<Buffer> {
  onProgress('Downloading video...')
  return checked(
    await downloadTwice(uri, order),
    bytes =>
      `Downloaded video is not valid (${bytes.length} bytes). URI: ${uri.slice(0, 100)}. ` +
      `Response: ${beginning(bytes, 120)}`,
  )
}

/**
 * `fault` is a function so that its text is only built for bytes that fail.
 */
function checked(bytes: Buffer, fault: (bytes: Buffer) => string): Buffer {
  if (!isValidVideoBuffer(bytes)) throw new ExplainedError(fault(bytes))
  return bytes
}

const beginning = (bytes: Buffer, length: number) => bytes.toString('utf8', 0, length)

const REDIRECTS = [301, 302, 303, 307, 308]

/** Loads a video once more after a pause, if that breaks off: it has been paid for. */
async function downloadTwice(uri: string, order: Order): Promise<Buffer> {
  // A failed download becomes undefined and leads to the second attempt, but after an abort this
  // throws and ends the matter.
  const first = await downloadBuffer(uri, order).catch(error => {
    order.signal?.throwIfAborted()
    console.warn('[Media] The download of a video broke off:', error)
  })
  // `downloadBuffer` also returns the body of an error status, so a 404 page gets here as bytes
  // and must be tested.
  if (first && isValidVideoBuffer(first)) return first
  await sleep(pollInterval(), undefined, { signal: order.signal })
  return downloadBuffer(uri, order)
}

/** Fetches a whole body, whatever the status. Only Google's own server ever gets the key. */
async function downloadBuffer(uri: string, order: Order, redirectsLeft = 10): Promise<Buffer> {
  // Decided anew for each hop: a redirect that leaves Google's origin goes on without an added
  // key.
  const url = withKey(uri, order.apiKey)
  const { signal, model } = order
  const { status, headers, body } = await fetchWhole(url, { service: `Google AI (${model})`, signal })
  const location = headers.get('location')
  if (!location || !REDIRECTS.includes(status)) return body
  // With 10 redirects allowed, the eleventh one throws.
  if (redirectsLeft === 0) throw new ExplainedError('Too many redirects')
  return downloadBuffer(new URL(location, url).href, order, redirectsLeft - 1)
}

function withKey(uri: string, apiKey: string): string {
  // `canParse` comes first because `new URL` throws on a malformed address.
  const isGoogle = URL.canParse(uri) && new URL(uri).origin === new URL(address('google-generative')).origin
  if (!isGoogle || uri.includes('key=')) return uri
  return `${uri}${uri.includes('?') ? '&' : '?'}key=${encodeURIComponent(apiKey)}&alt=media`
}
