import { ExplainedError } from '../../frame/errors/index.ts'
import { HttpError } from '../../frame/http/index.ts'
import { isAccessRefused, isAnswered } from '../../services/connections/index.ts'
import type { Input, Offer } from './action.ts'
import type { JobSoFar, Misfilled } from './job.ts'
import { flattenFields } from './parameters.ts'
import { Unclear } from './services/index.ts'
import { NothingFits } from './takeTool.ts'

type Choice = Omit<Misfilled, 'why'>

/** Something failed by what a model has filled in. */
class FilledInWrongly extends Error {
  readonly misfilled: Misfilled

  constructor(choice: Choice, cause: ExplainedError) {
    super(cause.message, { cause })
    this.misfilled = { ...choice, why: cause.sentence }
  }
}

/** What services answer to values that they can't use, or don't know. */
const BAD_VALUE = [400, 404, 422]

function couldBeBetter(error: unknown): error is ExplainedError {
  if (!(error instanceof ExplainedError) || error instanceof Unclear || isAccessRefused(error)) return false
  const refusal = error instanceof HttpError ? error : error.cause
  if (refusal instanceof HttpError) return BAD_VALUE.includes(refusal.status ?? 0)
  // Who gives no answer has nothing against what was filled in.
  return refusal === undefined || isAnswered(error)
}

/** Does something that changes nothing, and depends on what a model has filled in. */
export async function blameInputOnFailure<T>(
  { name, input, goesOn }: Choice,
  work: () => T | Promise<T>,
): Promise<T> {
  try {
    return await work()
  } catch (error) {
    throw couldBeBetter(error) ? new FilledInWrongly({ name, input, goesOn }, error) : error
  }
}

/** Small models leave out fields, and write “Monday” for a day. They are told so, and fill it in once more. */
export async function fillInAgainOnFailure<T>(
  job: JobSoFar,
  attempt: (job: JobSoFar) => Promise<T>,
): Promise<T> {
  try {
    return await attempt(job)
  } catch (first) {
    if (!(first instanceof FilledInWrongly)) throw first
    try {
      return await attempt({ ...job, misfilled: first.misfilled })
    } catch (second) {
      if (second instanceof NothingFits) throw first.cause
      throw second instanceof FilledInWrongly ? second.cause : second
    }
  }
}

/**
 * Fails where something is left out that a change needs, before anybody is asked about it. `empty` is what counts as left out,
 * too.
 */
export function requireFields({ effect, inputSchema }: Offer, input: Input, empty?: ''): void {
  const { required, properties = {} } = inputSchema
  if (effect === 'reads' || !Array.isArray(required)) return
  /** Some servers require every field, and take null for what isn't wanted. */
  const takesNull = (field: string) =>
    /"null(able)?"/.test(JSON.stringify((properties as Input)[field] ?? null))
  const missing = required.filter(field =>
    input[field] === null ? !takesNull(field) : [undefined, empty].includes(input[field] as undefined),
  )
  if (missing.length === 0) return
  throw new ExplainedError(
    `The model left out what this needs: ${missing.join(', ')}. Say it in your request.`,
  )
}

/**
 * Google's fields for guests, and for whom a file is shared with. It ignores what models fill in for an organizer. Outlook keeps a
 * draft for somebody who is only named, and its user completes it there.
 */
const ADDRESS = /(^|\]\.)(email|emailAddress)$/

/**
 * Fails where somebody is named in place of their address: “invite Ben” says no more. Google refuses that only once the user
 * has agreed.
 */
export function requireAddresses(input: Input): void {
  const [unknown] = flattenFields(input).filter(
    ({ path, value }) =>
      ADDRESS.test(path) &&
      typeof value === 'string' &&
      !value.includes('@') &&
      // Whoever shares a file with everybody leaves the address blank. In a list, each entry is somebody.
      (value !== '' || path.includes('[')),
  )
  if (!unknown) return
  const who = unknown.value ? `“${unknown.value}”` : 'Somebody'
  throw new ExplainedError(
    `${who} has no e-mail address here. Look for it in an event or a mail, or give it.`,
  )
}
