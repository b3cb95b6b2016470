import { readFile } from 'node:fs/promises'
import { dirname, extname, join, relative, resolve, sep } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { type Answer, answerRequests } from './requests.ts'

/**
 * The pages' files are served from an address that doesn't exist. The browser then treats them as secure, and allows
 * modules, fonts and a content policy. The application sees file addresses, as in Electron.
 */
const origin = (number: number) => `https://${number === 0 ? 'app' : `app${number}`}.invalid/`

export const mainOrigin = origin(0)

/**
 * The folders from which pages are served. The build puts the application's own beside the main process. A page from
 * elsewhere gets its own folder and address.
 */
const roots = [resolve(dirname(process.argv[1] ?? '.'), '../renderer')]

const types: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
}

const isInside = (root: string, path: string) => path.startsWith(root + sep)

/** The address at which the browser loads a page. */
export function toPageAddress(address: string): string {
  if (!address.startsWith('file:')) return address
  const url = new URL(address)
  const path = fileURLToPath(url)
  if (!roots.some(root => isInside(root, path))) roots.push(dirname(path))
  const number = roots.findIndex(root => isInside(root, path))
  serve(number)
  const names = relative(roots[number] ?? '', path).split(sep)
  return origin(number) + names.map(encodeURIComponent).join('/') + url.search + url.hash
}

/** The address by which the application knows a page. */
export function fromPageAddress(address: string): string {
  const number = roots.findIndex((_root, index) => address.startsWith(origin(index)))
  if (number < 0) return address
  const { pathname, search, hash } = new URL(address)
  try {
    return pathToFileURL(pathIn(number, pathname)).href + search + hash
  } catch {
    return address // its escapes are malformed, so it names no file
  }
}

const pathIn = (number: number, pathname: string) => join(roots[number] ?? '', decodeURIComponent(pathname))

/**
 * The address of an empty page in the window's colour. It has the same origin as the page that the window will show.
 */
export function blankAddress(name: number | 'dialog', color: string): string {
  serve(0)
  return `${origin(0)}${blankName}${name}?${encodeURIComponent(color)}`
}

export const isBlank = (address: string): boolean => address.startsWith(origin(0) + blankName)

const blankName = '.window-'

function blankPage(search: string): Answer {
  const color = decodeURIComponent(search.slice(1)).replace(/[^#\w]/g, '')
  const body = Buffer.from(`<!doctype html><body style="background:${color}">`)
  return { status: 200, headers: [['content-type', types['.html'] ?? '']], body }
}

const served = new Set<number>()

function serve(number: number): void {
  if (served.has(number)) return
  served.add(number)
  answerRequests(origin(number), async ({ url }): Promise<Answer> => {
    try {
      const { pathname, search } = new URL(url)
      // Browsers ask for this by themselves, and would report an error on the page's console.
      if (pathname === '/favicon.ico') return nothing
      if (pathname.startsWith(`/${blankName}`)) return blankPage(search)
      const path = pathIn(number, pathname)
      if (!isInside(roots[number] ?? '', path)) return missing
      const type = types[extname(path).toLowerCase()] ?? 'application/octet-stream'
      return { status: 200, headers: [['content-type', type]], body: await readFile(path) }
    } catch {
      return missing
    }
  })
}

const missing: Answer = { status: 404, headers: [['content-type', 'text/plain']], body: new Uint8Array() }
const nothing: Answer = { status: 204, headers: [], body: new Uint8Array() }
