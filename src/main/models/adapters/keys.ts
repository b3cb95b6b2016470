import { ExplainedError, hideSecret } from '../../errors/index.ts'

/** Ends a call before anything is sent when its key is missing or can't be sent. */
export function checkKey(key: string, missing: string): void {
  if (!key) throw new ExplainedError(missing, missing)
  try {
    new Headers({ key })
    hideSecret(key)
  } catch {
    // The refusal itself would show the key.
    const unfit =
      "The key holds a character that can't be sent. Enter it again, without quotes or line breaks."
    throw new ExplainedError(unfit, unfit)
  }
}
