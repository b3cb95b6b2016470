/**
 * Characters with which a name would lead out of its folder, or mean another file. Windows has more of them, and
 * ignores a full stop or a blank at the end.
 */
const MISLEADING = process.platform === 'win32' ? /[/\\:?*"<>|\p{Cc}]|[. ]$/u : /[/\\\p{Cc}]/u

/** Whether this names exactly one file or folder right inside another folder. */
export function isPlainName(name: unknown): boolean {
  return typeof name === 'string' && !['', '.', '..'].includes(name) && !MISLEADING.test(name)
}
