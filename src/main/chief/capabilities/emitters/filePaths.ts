const PLACEHOLDER = /(^|[/\\])path[/\\]to[/\\]|[<>]|\.\.\.|\b(your|filename|file_name)\b/i

/** Whether a model named a file that can exist, not an example of one. */
export function isConcretePath(given: string, platform: string = process.platform): boolean {
  const path = given.trim()
  const absolute = platform === 'win32' ? /^([/~]|[a-z]:[/\\]|\\\\)/i : /^[/~]/
  return absolute.test(path) && !PLACEHOLDER.test(path)
}
