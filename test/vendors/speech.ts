/*
 * Gives fake vendors their routes for sound: one turns text into speech for an account's voices,
 * the other answers recordings with prepared texts. Both register handlers with the vendor's `on`.
 * These run before its usual answers, so they check the keys themselves.
 */
import { MP3 } from './media.ts'
import type { Asked, Vendor } from './vendor.ts'

interface Account {
  readonly voices: readonly string[]
  readonly key?: string
  /** What the key can't be used for. One that may only speak lacks both. */
  readonly lacks?: readonly ('user_read' | 'voices_read')[]
}

/** The sound of speech, unless the test sets another. */
const spoken = () => MP3

/** Lets ElevenLabs speak with the voices of an account. Their ids are their names in small letters. */
export function serveVoices(
  elevenlabs: Vendor,
  { voices, key, lacks = [] }: Account,
  say: (text: string) => Buffer = spoken,
): void {
  const refuse = (status: number, code: string, message: string) =>
    Response.json({ detail: { status: code, message } }, { status })
  // Wraps a route so that the key is checked first and the permission second. If the account sets
  // no `key`, any key that is sent will do.
  const served =
    (answer: (asked: Asked) => Response, right = '') =>
    (asked: Asked) => {
      const sent = asked.headers['xi-api-key']
      if (!sent || (key && sent !== key)) return refuse(401, 'invalid_api_key', 'Invalid API key')
      return lacks.some(each => each === right)
        ? refuse(401, 'missing_permissions', `The API key is missing the permission ${right}`)
        : answer(asked)
    }
  const listed = voices.map(name => ({ voice_id: name.toLowerCase(), name }))
  elevenlabs.on(
    '/v1/voices',
    served(() => Response.json({ voices: listed }), 'voices_read'),
  )
  elevenlabs.on(
    '/v1/user/subscription',
    served(() => Response.json({ tier: 'free' }), 'user_read'),
  )
  elevenlabs.on(
    '',
    served(({ path, body }) => {
      // The whole path is compared, so a voice named Eve answers at `/v1/text-to-speech/eve`, and
      // the same path with a query gets a 404.
      const known = listed.some(({ voice_id }) => path === `/v1/text-to-speech/${voice_id}`)
      if (!known) return refuse(404, 'voice_not_found', 'A voice with that id was not found.')
      return new Response(new Uint8Array(say(body.text)), { headers: { 'content-type': 'audio/mpeg' } })
    }),
  )
}

/** Sets what OpenAI understands in each recording. It refuses what the real service refuses. */
export function serveTranscripts(openai: Vendor, ...texts: (string | Response)[]): void {
  const refuse = (message: string) => Response.json({ error: { message } }, { status: 400 })
  openai.on('/audio/transcriptions', ({ headers, body }) => {
    if (!headers.authorization?.startsWith('Bearer ')) return refuse('You didn’t provide an API key.')
    // Latin-1 makes one character of each byte, so the form can be searched like text, and its
    // length is its number of bytes.
    const form = (body as Buffer).toString('latin1')
    if (!/name="model"\r\n\r\ngpt-transcribe\r\n/.test(form)) return refuse('The model does not exist.')
    const [head, ending] = /filename="[^"]*\.(\w+)"/.exec(form) ?? []
    if (!head || !/^(webm|mp4|mp3|wav|ogg)$/.test(ending ?? '')) return refuse('Invalid file format.')
    // The blank line ends the headers of a part, so these bytes must open its content. The other
    // formats have no entry here and skip the check.
    const magic = { webm: '\x1a\x45\xdf\xa3', wav: 'RIFF' }[ending as string]
    if (magic && !form.includes(`\r\n\r\n${magic}`)) return refuse('The file can’t be decoded.')
    if (form.length < 1500) return refuse('Audio file is too short. Minimum audio length is 0.1 seconds.')
    // Texts are used up in order, one for each accepted recording. A `Response` goes out as it is,
    // which lets a test set a failure.
    const heard = texts.shift() ?? 'Thank you for watching.'
    return typeof heard === 'string' ? Response.json({ text: heard }) : heard
  })
}
