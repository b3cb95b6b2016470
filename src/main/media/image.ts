/*
 * Makes one picture with OpenAI or Google and returns its bytes, or an error as a value. Each
 * vendor's function sends a request, reads the JSON record, looks for the vendor's own error and
 * then decodes the picture. Both run inside resultOf, which turns what they throw into a failed
 * result, so the helpers here can simply throw. Both also pass their bytes through the same check
 * before reporting success.
 */
import { address } from '../addresses/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { refusal } from '../http/index.ts'
import { isImage } from './formats.ts'
import { googleAddress } from './google.ts'
import { httpsRequest, readJson } from './httpsRequest.ts'
import { type KeyedProvider, providerOf } from './keys.ts'
import { type ImageGenResult, resultOf } from './results.ts'

/**
 * Both vendors put a refusal in the same place, so one shape serves for both answers.
 */
interface Refusable {
  readonly error?: { readonly message?: string }
}

interface OpenAIAnswer extends Refusable {
  readonly data?: readonly { readonly b64_json?: string; readonly url?: string }[]
}

interface GoogleAnswer extends Refusable {
  readonly predictions?: readonly { readonly bytesBase64Encoded?: string }[]
}

/** One picture. OpenAI comes first wherever it stands among the providers; no other one takes over when it fails. */
export async function generateImage(
  prompt: string,
  providers: readonly KeyedProvider[],
): Promise<ImageGenResult> {
  const openai = providerOf(providers, 'openai')
  if (openai) return generateWithOpenAI(openai.apiKey, prompt)
  const google = providerOf(providers, 'google')
  if (google) return generateWithGoogle(google.apiKey, prompt)
  return { success: false, error: 'NO_CAPABLE_PROVIDER' }
}

export function generateWithOpenAI(apiKey: string, prompt: string): Promise<ImageGenResult> {
  return resultOf('OpenAI image', async () => {
    const model = 'gpt-image-1-mini'
    const answer = await httpsRequest(`${address('openai')}/v1/images/generations`, {
      headers: { authorization: `Bearer ${apiKey}` },
      json: { model, prompt, size: '1024x1024', quality: 'low', n: 1 },
    })
    // httpsRequest returns refusals like any other answer, so the error has to be looked for in
    // the record. A record with neither error nor data ends as "No image data returned".
    const { error, data } = readJson<OpenAIAnswer>('OpenAI', answer)
    if (error) throw new ExplainedError(error.message || 'OpenAI image generation failed')
    const { b64_json, url } = data?.[0] ?? {}
    // Inline data is preferred, and the address is fetched only without it. With neither, bytes is
    // undefined or an empty string, which picture rejects.
    const bytes = b64_json ? Buffer.from(b64_json, 'base64') : url && (await fetchBuffer(url))
    return { imageBuffer: picture('OpenAI', bytes), provider: 'openai', model }
  })
}

export function generateWithGoogle(apiKey: string, prompt: string): Promise<ImageGenResult> {
  return resultOf('Google image', async () => {
    // The address contains the key, so it must stay out of messages and logs.
    const url = googleAddress('v1beta', 'models/imagen-4.0-fast-generate-001:predict', apiKey)
    const answer = await httpsRequest(url, {
      json: { instances: [{ prompt }], parameters: { sampleCount: 1 } },
    })
    const { error, predictions } = readJson<GoogleAnswer>('Google', answer)
    if (error) throw new ExplainedError(error.message || 'Google image generation failed')
    const encoded = predictions?.[0]?.bytesBase64Encoded
    const bytes = encoded && Buffer.from(encoded, 'base64')
    return { imageBuffer: picture('Google', bytes), provider: 'google', model: 'imagen-4.0-fast' }
  })
}

async function fetchBuffer(url: string): Promise<Buffer> {
  const { status, body } = await httpsRequest(url)
  // Redirects aren't followed by httpsRequest, so one counts as a refusal here, like any status
  // but 200.
  if (status !== 200) throw refusal(url, status, body.toString())
  return body
}

function picture(vendor: string, bytes: Buffer | string | undefined): Buffer {
  // The string type is there only for the empty string that "&&" can leave in the callers; decoded
  // data arrives as a Buffer.
  if (!bytes || typeof bytes === 'string') throw new ExplainedError('No image data returned')
  if (isImage(bytes)) return bytes
  throw new ExplainedError(
    `${vendor} sent a file that is no whole picture (${bytes.length} bytes). Try again.`,
  )
}
