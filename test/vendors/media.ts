import type { Vendors } from './index.ts'

export const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

/** A second of silence. */
export const MP3 = Buffer.concat(
  Array.from({ length: 38 }, () => Buffer.concat([Buffer.from('fffb10c4', 'hex'), Buffer.alloc(100)])),
)

/** The head of a video without any pictures. */
export const MP4 = Buffer.from('\0\0\0\x18ftypisom\0\0\x02\0isomiso2\0\0\0\x08free', 'latin1')

const OPERATION = 'models/veo-3.0/operations/1'

/** Has the vendors make pictures, speech and videos. A video is done at the given question after it. */
export function serveMedia({ openai, openrouter, elevenlabs, google }: Vendors, doneAt = 2): void {
  const image = PNG.toString('base64')
  const speech = () => new Response(MP3, { headers: { 'content-type': 'audio/mpeg' } })
  openai.on('/images/generations', () => Response.json({ data: [{ b64_json: image }] }))
  google.on(':predict', () => Response.json({ predictions: [{ bytesBase64Encoded: image }] }))
  openai.on('/audio/speech', speech)
  openrouter.on('/audio/speech', speech)
  // Its addresses end in the voice.
  elevenlabs.on('', speech)

  const clip = new URL('/google/v1beta/files/clip:download', google.baseUrl).href
  let questions = 0
  google.on('/v1beta/models', () =>
    Response.json({
      models: [
        { name: 'models/gemini-2.0-flash', supportedGenerationMethods: ['generateContent'] },
        { name: 'models/veo-3.0', supportedGenerationMethods: ['predictLongRunning'] },
      ],
    }),
  )
  google.on(':predictLongRunning', ({ body }) => {
    questions = 0
    return body.instances
      ? Response.json({ name: OPERATION })
      : Response.json({ error: { message: 'Unknown name "contents".' } }, { status: 400 })
  })
  google.on('/operations/1', () =>
    ++questions < doneAt
      ? Response.json({ name: OPERATION })
      : Response.json({
          name: OPERATION,
          done: true,
          response: { generateVideoResponse: { generatedSamples: [{ video: { uri: clip } }] } },
        }),
  )
  google.on('clip:download', () => new Response(MP4))
}
