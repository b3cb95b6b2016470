import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { extname, sep } from 'node:path'
import { Readable } from 'node:stream'
import { protocol } from 'electron'
import { WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { mimeTypeForExtension } from './mimeTypes.ts'
import { pathUnderRoot, resolveTavikFileRequestPath } from './path.ts'
import { buildTavikFileResponse } from './response.ts'

/** Gives pages the files of the running workspace, and no others. */
export function serveTavikFiles(): void {
  protocol.handle('tavik-file', request => answerFile(request.url, request.headers.get('range')))
}

/** The style of paths on the system that this process really runs on, even if it presents itself as another. */
const PATH_STYLE = sep === '\\' ? 'win32' : 'posix'

async function answerFile(url: string, range: string | null): Promise<Response> {
  let path: string
  try {
    path = resolveTavikFileRequestPath(url, PATH_STYLE)
  } catch (error) {
    console.error('[tavik-file] Failed to parse URL:', url, error)
    return new Response('Bad Request', { status: 400 })
  }
  console.log(`[tavik-file] url: ${url} → ${path}`)
  const file = pathUnderRoot(WORKSPACE_DIR, path)
  if (!file) return new Response('Forbidden', { status: 403 })
  const found = await stat(file).catch(() => null)
  if (!found) return new Response('Not found', { status: 404 })
  const mimeType = mimeTypeForExtension(extname(file))
  const { status, headers, start, end } = buildTavikFileResponse(found.size, mimeType, range)
  return new Response(read(file, start, end), { status, headers })
}

/** Reads a file piece by piece, as fast as the page takes it. A recording can be larger than the memory. */
function read(file: string, start: number, end: number): ReadableStream<Uint8Array<ArrayBuffer>> | null {
  if (start === end) return null
  return Readable.toWeb(createReadStream(file, { start, end: end - 1 })) as ReadableStream
}
