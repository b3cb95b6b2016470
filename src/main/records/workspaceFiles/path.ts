import { join, resolve, sep } from 'node:path'

/**
 * The file that a `tavik-file` address names. The address's host is the path's first folder, or on Windows a drive letter
 * or another computer.
 */
export function resolveTavikFileRequestPath(requestUrl: string, platform: string): string {
  const { host, pathname } = new URL(requestUrl)
  if (platform !== 'win32') return decodeURIComponent(`/${host}${pathname}`)
  const start = host.length === 1 ? `${host.toUpperCase()}:` : `//${host}`
  return decodeURIComponent(start + pathname).replaceAll('/', '\\')
}

/**
 * A path as the disk spells it, or null if it lies outside of the root. Capitals are ignored, since the host of an
 * address arrives in small letters.
 */
export function pathUnderRoot(root: string, path: string): string | null {
  const resolved = resolve(path)
  // A drive or a share of a network ends with a separator by itself.
  const folder = join(resolve(root), sep)
  const isInside = resolved.slice(0, folder.length).toLowerCase() === folder.toLowerCase()
  return isInside ? folder + resolved.slice(folder.length) : null
}
