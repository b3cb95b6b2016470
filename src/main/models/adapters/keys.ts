import { ExplainedError } from '../../errors/index.ts'

/** Shorter ones are no real keys, and could be a word of any sentence. */
const SHORTEST_KEY = 8

const inUse = new Set<string>()

/** Ends a call before anything is sent when its key is missing or can't be sent. */
export function checkKey(key: string, missing: string): void {
  if (!key) throw new ExplainedError(missing, missing)
  try {
    new Headers({ key })
    if (key.length >= SHORTEST_KEY) inUse.add(key)
  } catch {
    // The refusal itself would show the key.
    const unfit =
      "The key holds a character that can't be sent. Enter it again, without quotes or line breaks."
    throw new ExplainedError(unfit, unfit)
  }
}

/** Some vendors repeat the key that they refuse, which must reach neither the screen nor the log. */
export function withoutKeys(text: string): string {
  let safe = text
  for (const key of inUse) safe = safe.replaceAll(key, '…')
  return safe
}
