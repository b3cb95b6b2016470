/**
 * What leads out of a folder or means another file. On Windows that is a colon and an ending it drops, too, and some
 * characters are in no name.
 */
const MISLEADING = process.platform === 'win32' ? /[/\\:?*"<>|\p{Cc}]|[. ]$/u : /[/\\\p{Cc}]/u

/** Whether this names exactly one file or folder right inside another folder. */
export function isPlainName(name: unknown): boolean {
  return typeof name === 'string' && !['', '.', '..'].includes(name) && !MISLEADING.test(name)
}
