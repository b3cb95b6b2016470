import type { Vendors } from './index.ts'
import { errorBody, type Refusal } from './refusals.ts'
import type { Asked } from './vendor.ts'

export const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

/** One second of silence. */
export const MP3 = Buffer.concat(
  Array.from({ length: 38 }, () => Buffer.concat([Buffer.from('fffb10c4', 'hex'), Buffer.alloc(100)])),
)

/** The beginning of a video, without pictures. */
export const MP4 = Buffer.from('\0\0\0\x18ftypisom\0\0\x02\0isomiso2\0\0\0\x08free', 'latin1')

/** By vendor: the models that make pictures, speech and videos today. */
const ANSWERING = {
  openai: ['gpt-image-2.6-flare', 'tts-1'],
  openrouter: ['google/gemini-3.1-flash-tts', 'x-ai/grok-voice-tts-1.0'],
  google: ['gemini-3.1-flash-image', 'gemini-omni-1.2-flash'],
}

/** Why OpenRouter refuses a model's speech: each has voices of its own, and Google's give no MP3. */
function unspoken({ model, voice, response_format: format }: Asked['body']): string | undefined {
  if (model.startsWith('google/')) {
    return format === 'pcm' ? undefined : 'Gemini TTS only supports response_format="pcm"'
  }
  return ['ara', 'eve', 'leo', 'rex', 'sal'].includes(voice) ? undefined : `Voice ${voice} is not supported`
}

/** What is known of a video's form, each with the values that it can have. Whatever else is asked for is refused. */
const VIDEO_FORM: Readonly<Record<string, RegExp>> = {
  type: /^video$/,
  duration: /^\d+s$/,
  aspect_ratio: /^(16:9|9:16)$/,
}

const isVideoForm = (form: object = {}): boolean =>
  Object.entries(form).every(([name, value]) => VIDEO_FORM[name]?.test(value))

const OPERATION = 'models/veo-4.0/operations/1'

/**
 * Lets the vendors make pictures, speech and videos with these models, and refuse all others. If a video is made as a
 * job, it is done when its state is asked for the second time.
 */
export function serveMedia(
  { openai, openrouter, elevenlabs, google }: Vendors,
  models: Partial<typeof ANSWERING> = {},
): void {
  const answering = { ...ANSWERING, ...models }
  const image = PNG.toString('base64')
  const speech = () => new Response(MP3, { headers: { 'content-type': 'audio/mpeg' } })

  /** Answers a request, unless the real vendor would refuse it. */
  const serve =
    (
      vendor: keyof typeof ANSWERING,
      answer: (body: Asked['body']) => Response,
      needed: (body: Asked['body']) => unknown,
    ) =>
    ({ path, body }: Asked): Response => {
      const model = body.model ?? /models\/([^:]+):/.exec(path)?.[1]
      const refuse = (refusal: Refusal) => Response.json(errorBody(vendor, refusal), { status: refusal[0] })
      if (!answering[vendor].includes(model))
        return refuse([404, 'NOT_FOUND', `The model ${model} is not found.`])
      return needed(body)
        ? answer(body)
        : refuse([400, 'INVALID_ARGUMENT', `Unknown name "${Object.keys(body)[0]}"`])
    }

  if (models.openai) openai.offer(...models.openai)
  openrouter.offer(...answering.openrouter)
  google.on('/v1beta/models', () =>
    Response.json({ models: answering.google.map(id => ({ name: `models/${id}` })) }),
  )

  const png = () => Response.json({ data: [{ b64_json: image }] })
  openai.on(
    '/images/generations',
    serve('openai', png, ({ prompt }) => prompt),
  )
  const spoken = ({ input }: Asked['body']) => input?.length > 0 && input.length <= 4096
  openai.on('/audio/speech', serve('openai', speech, spoken))
  const speechUnlessRefused = (body: Asked['body']) => {
    const reason = unspoken(body)
    return reason ? Response.json(errorBody('openrouter', [400, '', reason]), { status: 400 }) : speech()
  }
  openrouter.on('/audio/speech', serve('openrouter', speechUnlessRefused, spoken))
  // The addresses end with the id of the voice, so this answers all of them.
  elevenlabs.on('', speech)

  const drawn = () =>
    Response.json({
      candidates: [{ content: { parts: [{ inlineData: { mimeType: 'image/png', data: image } }] } }],
    })
  const filmed = () =>
    Response.json({
      steps: [
        { type: 'thought', summary: [] },
        {
          type: 'model_output',
          content: [
            { type: 'text', text: 'Here it is.' },
            { type: 'video', mime_type: 'video/mp4', data: MP4.toString('base64') },
          ],
        },
      ],
    })
  google.on(
    ':generateContent',
    serve('google', drawn, ({ contents }) => contents?.[0].parts[0].text),
  )
  google.on(
    '/v1beta/interactions',
    serve('google', filmed, ({ input, response_format: form }) => input && isVideoForm(form)),
  )

  const clip = new URL('/google/v1beta/files/clip:download', google.baseUrl).href
  let questions = 0
  const begun = () => {
    questions = 0
    return Response.json({ name: OPERATION })
  }
  const filmable = ({ instances }: Asked['body']) => {
    const { prompt, image = { bytesBase64Encoded: '', mimeType: '' } } = instances?.[0] ?? {}
    return prompt && Object.keys(image).join() === 'bytesBase64Encoded,mimeType'
  }
  google.on(':predictLongRunning', serve('google', begun, filmable))
  google.on('/operations/1', () =>
    ++questions < 2
      ? Response.json({ name: OPERATION })
      : Response.json({
          name: OPERATION,
          done: true,
          response: { generateVideoResponse: { generatedSamples: [{ video: { uri: clip } }] } },
        }),
  )
  google.on('clip:download', () => new Response(MP4))
}
