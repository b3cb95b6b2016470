/** An answer that says that nothing, or not all, was done. Some channels give the sentence and nothing else. */
export type Failure = { readonly ok: false } | { readonly success: false } | { readonly error: string }

/** What is left of an answer's type once its failures are out. A record that has an error among others stays. */
export type Succeeded<T> = T extends { readonly ok: false } | { readonly success: false }
  ? never
  : T extends { readonly error: string }
    ? Exclude<keyof T, 'error'> extends never
      ? never
      : T
    : T

export function isFailure<T>(answer: T): answer is T & Failure {
  if (typeof answer !== 'object' || answer === null) return false
  const { ok, success, error } = answer as Record<string, unknown>
  if (ok === false || success === false) return true
  return typeof error === 'string' && Object.keys(answer).length === 1
}

/** The user closed a native dialog: nothing was done, and nothing went wrong. */
export const isDismissal = (answer: unknown) =>
  isFailure(answer) && 'canceled' in answer && answer.canceled === true

/** What a failure record says, as a sentence; null for every other answer. */
export function failureSentence(answer: unknown): string | null {
  if (!isFailure(answer)) return null
  const { error, friendlyMessage, reason } = answer as Record<string, unknown>
  const said = [error, friendlyMessage, reason].find(text => typeof text === 'string' && text !== '')
  if (said) return said as string
  return isDismissal(answer) ? 'The dialog was dismissed.' : 'The request failed without giving a reason.'
}

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
