import type { OkResult } from '../../../../contract/index.ts'

type Sentences = Readonly<Record<string, string>>

const FAILURES: Sentences = {
  MEETING_LIVE: 'That meeting is still recording — stop it before deleting.',
  PATH_OUTSIDE_MEETINGS_DIR:
    "This meeting's files live outside the current workspace and can't be removed from here.",
  NOT_FOUND: 'Meeting not found — refresh the list.',
  NO_MINUTES: 'No minutes were drafted for this meeting.',
}

/** Puts failures of past meetings into words. The main process answers some of them as codes. */
export async function withFailureExplained<T extends OkResult>(
  answer: T | Promise<T>,
  here: Sentences = {},
): Promise<T | OkResult> {
  const result = await answer
  return result.ok
    ? result
    : { ok: false, error: here[result.error] ?? FAILURES[result.error] ?? result.error }
}
