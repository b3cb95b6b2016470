import { existsSync, readFileSync } from 'node:fs'
import { extname, sep } from 'node:path'
import { protocol } from 'electron'
import { WORKSPACE_DIR } from '../storage/index.ts'
import { mimeTypeForExtension } from './mimeTypes.ts'
import { pathUnderRoot, resolveTavikFileRequestPath } from './path.ts'
import { buildTavikFileResponse } from './response.ts'

/** Gives pages the files of the running workspace, and no others. */
export function serveTavikFiles(): void {
  protocol.handle('tavik-file', request => answerFile(request.url, request.headers.get('range')))
}

/** Paths follow the file system that the process really runs on, whatever system it presents itself as. */
const PATH_STYLE = sep === '\\' ? 'win32' : 'posix'

function answerFile(url: string, range: string | null): Response {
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
  if (!existsSync(file)) return new Response('Not found', { status: 404 })
  const { status, headers, body } = buildTavikFileResponse(
    readFileSync(file),
    mimeTypeForExtension(extname(file)),
    range,
  )
  return new Response(new Uint8Array(body), { status, headers })
}
