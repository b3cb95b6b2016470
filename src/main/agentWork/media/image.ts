/*
 * Has OpenAI or Google draw one picture from a prompt and answers its bytes. Each way sends its
 * request, passes on the usage that the answer reports, and digs the picture out of that vendor's
 * own shape of answer. Both end in the same check, which lets whole pictures through and turns
 * anything else into an error that names the service and the model.
 */
import { address } from '../../frame/addresses/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { isImage } from './formats.ts'
import { fetchBytes, fetchRecord, googleAddress, type Order } from './vendors.ts'

interface OpenAIAnswer {
  readonly usage?: { readonly input_tokens: number; readonly output_tokens: number }
  readonly data?: readonly { readonly b64_json?: string; readonly url?: string }[]
}

interface GoogleAnswer {
  readonly usageMetadata?: { readonly promptTokenCount?: number; readonly candidatesTokenCount?: number }
  readonly candidates?: readonly {
    readonly content?: {
      readonly parts?: readonly { readonly text?: string; readonly inlineData?: { readonly data?: string } }[]
    }
    readonly finishReason?: string
  }[]
  readonly promptFeedback?: { readonly blockReason?: string }
}

export async function drawWithOpenAI(
  { apiKey, model, signal, onUsage }: Order,
  prompt: string,
): Promise<Buffer> {
  const service = `OpenAI (${model})`
  const { data, usage } = await fetchRecord<OpenAIAnswer>(`${address('openai')}/v1/images/generations`, {
    service,
    signal,
    headers: { authorization: `Bearer ${apiKey}` },
    json: { model, prompt, size: '1024x1024', quality: 'low', n: 1 },
  })
  if (usage) onUsage?.({ inputTokens: usage.input_tokens, outputTokens: usage.output_tokens })
  // An empty data list leaves both undefined, which ends below as zero bytes and the message that
  // no picture was sent.
  const { b64_json, url } = data?.[0] ?? {}
  // The address is fetched only if the answer holds no picture of its own.
  if (url && !b64_json) return picture(service, await fetchBytes(url, { service, signal }))
  return picture(service, Buffer.from(b64_json ?? '', 'base64'))
}

export async function drawWithGoogle(
  { apiKey, model, signal, onUsage }: Order,
  prompt: string,
): Promise<Buffer> {
  const service = `Google AI (${model})`
  const url = googleAddress(`models/${model}:generateContent`, apiKey)
  const json = { contents: [{ parts: [{ text: prompt }] }] }
  const answer = await fetchRecord<GoogleAnswer>(url, { service, signal, json })
  const { candidates, promptFeedback, usageMetadata: used } = answer
  if (used) {
    // A count that Google leaves out is reported as 0.
    const { promptTokenCount = 0, candidatesTokenCount = 0 } = used
    onUsage?.({ inputTokens: promptTokenCount, outputTokens: candidatesTokenCount })
  }
  const { content, finishReason } = candidates?.[0] ?? {}
  const parts = content?.parts ?? []
  // Text may come before the picture, so the first part that holds data is taken, not simply the
  // first part.
  const encoded = parts.find(({ inlineData }) => inlineData?.data)?.inlineData?.data
  // A model that declines says so in words, or with a code of its vendor.
  const reason = parts.map(({ text = '' }) => text).join('') || promptFeedback?.blockReason || finishReason
  return picture(service, Buffer.from(encoded ?? '', 'base64'), reason)
}

/**
 * The reason is used only for zero bytes. Bytes that fail isImage, such as a PNG cut off before
 * IEND, are reported with their size instead.
 */
function picture(service: string, bytes: Buffer, reason = ''): Buffer {
  if (isImage(bytes)) return bytes
  throw new ExplainedError(
    bytes.length > 0
      ? `${service} sent a file that is no whole picture (${bytes.length} bytes). Try again.`
      : `${service} sent no picture${reason && `: ${reason}`}`,
  )
}
