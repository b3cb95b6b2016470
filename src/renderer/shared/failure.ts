/** An answer that says that nothing, or not all, was done. */
export type Failure = { readonly ok: false } | { readonly success: false }

export function isFailure<T>(answer: T): answer is T & Failure {
  if (typeof answer !== 'object' || answer === null) return false
  return ('ok' in answer && answer.ok === false) || ('success' in answer && answer.success === false)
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
