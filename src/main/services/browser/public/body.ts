import type { IncomingMessage } from 'node:http'
import type { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import {
  constants,
  createBrotliDecompress,
  createGunzip,
  createInflate,
  createZstdDecompress,
} from 'node:zlib'
import { ExplainedError } from '../../../frame/errors/index.ts'

export const MAX_RESPONSE_BYTES = 8_000_000

/** Unpacks as much as there is of a body that ends too early, as browsers do. */
const tolerant = { finishFlush: constants.Z_SYNC_FLUSH }

const UNPACKERS: Readonly<Record<string, () => Transform>> = {
  gzip: () => createGunzip(tolerant),
  'x-gzip': () => createGunzip(tolerant),
  deflate: () => createInflate(tolerant),
  br: () => createBrotliDecompress({ finishFlush: constants.BROTLI_OPERATION_FLUSH }),
  zstd: () => createZstdDecompress(),
}

/** The text of an answer. It is read no further than its limit, as it is sent or as it unpacks. */
export async function readText(response: IncomingMessage, signal: AbortSignal): Promise<string> {
  const encoding = response.headers['content-encoding']?.trim().toLowerCase() ?? ''
  const unpack = UNPACKERS[encoding]
  const bytes = unpack
    ? await pipeline(response, limited, unpack(), collect, { signal })
    : await pipeline(response, collect, { signal })
  return decode(bytes, response.headers['content-type'])
}

async function collect(body: AsyncIterable<Buffer>): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of limited(body)) chunks.push(chunk)
  return Buffer.concat(chunks)
}

async function* limited(body: AsyncIterable<Buffer>) {
  let size = 0
  for await (const chunk of body) {
    size += chunk.length
    if (size > MAX_RESPONSE_BYTES) throw new ExplainedError('response too large')
    yield chunk
  }
}

const DECLARED = /charset\s*=\s*["']?([\w:-]+)/i

/**
 * A body's text. If it is valid UTF-8 it is read so, whatever the page declares: many still name the charset that they
 * had years ago.
 */
function decode(body: Buffer, contentType = ''): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(body)
  } catch {
    const inPage = () => DECLARED.exec(body.toString('latin1', 0, 4096))
    const declared = (DECLARED.exec(contentType) ?? inPage())?.[1]
    return decoderFor(byteOrder(body) ?? declared).decode(body)
  }
}

const byteOrder = (body: Buffer) => ({ fffe: 'utf-16le', feff: 'utf-16be' })[body.toString('hex', 0, 2)]

function decoderFor(charset = 'windows-1252') {
  try {
    return new TextDecoder(charset)
  } catch {
    return new TextDecoder()
  }
}
