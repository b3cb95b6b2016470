import type { ProviderFault, ProviderTest } from '../../../contract/index.ts'
import { ExplainedError, forUser, hideSecret } from '../../errors/index.ts'
import { HttpError, reasonIn } from '../../http/index.ts'

/** A vendor that didn't do what it was asked, with what stood in the way. */
export class VendorFailure extends ExplainedError {
  readonly fault: ProviderFault

  constructor(fault: ProviderFault, message: string, sentence = message, options?: ErrorOptions) {
    super(message, sentence, options)
    this.fault = fault
  }
}

/** Whether the model couldn't hold what it was given. */
export const isTooLong = (error: unknown): boolean =>
  error instanceof Error &&
  ((error instanceof VendorFailure && error.fault === 'length') || isTooLong(error.cause))

/** For the clients of the vendors, which lose the reason of a refusal that isn't worded as they expect. */
export async function fetchOrRefuse(...request: Parameters<typeof fetch>): Promise<Response> {
  const response = await fetch(...request)
  if (response.ok) return response
  throw new HttpError(`status ${response.status}`, response.status, await response.text())
}

/** The failure with a sentence for the user. `name` is the vendor's, with the model that was asked. */
export function explained(name: string, error: unknown): ExplainedError {
  if (error instanceof ExplainedError && !(error instanceof HttpError)) return error
  const { cause } = error as Error
  const { status, body } = cause instanceof HttpError ? cause : error instanceof HttpError ? error : NO_ANSWER
  const reason = reasonIn(body)
  const fault = faultOf(status, body)
  const message = status === null ? (error as Error).message : `${status} ${reason}`.trim()
  const sentence = isNobodyThere(error as Error)
    ? `${name} can't be reached. Is it running?`
    : SENTENCES[fault](name, reason && `: ${reason}`, status)
  return new VendorFailure(fault, message, sentence, { cause: error })
}

/** Mostly a server on this computer that wasn't started. */
function isNobodyThere({ message, cause }: Error): boolean {
  const code = String((cause as { code?: unknown } | undefined)?.code)
  return /ECONNREFUSED/.test(`${message} ${code}`) || (cause instanceof Error && isNobodyThere(cause))
}

export const noModel = (name: string) =>
  new VendorFailure('model', `${name} has no model that can chat. Install one there, then try again.`)

/** Half an input is none. */
export const brokenChoice = (name: string) =>
  new VendorFailure('other', `${name} broke off while it chose what to do. Try again.`)

const NO_ANSWER = { status: null, body: '' }

const SENTENCES: Readonly<
  Record<ProviderFault, (name: string, why: string, status: number | null) => string>
> = {
  key: (name, why) => `${name} refused the key${why}. Enter it again in Settings → Providers.`,
  model: (name, why) => `${name} is not available${why}. Choose another model in Settings → Providers.`,
  limit: (name, why) =>
    `${name} takes no more requests for now${why}. Wait a while, or check your plan there.`,
  length: (name, why) => `This is too long for ${name}${why}. Shorten it, or choose a model that holds more.`,
  unreachable: name => `${name} can't be reached. Check the connection and the provider's address.`,
  other: (name, why, status) =>
    `${name} answered ${status}${why}. Try again later, or choose another model or provider.`,
}

/** Some vendors answer 400 to a key that they don't know. */
const REFUSED_KEY = /api.?key/i

/** Vendors have no common word for a model that they don't have, or have no more. */
const NO_SUCH_MODEL =
  /model_not_found|invalid_model|model_not_available|model_decommissioned|"param": ?"model"|model is required|not a (valid|chat) model|does not support chat|model.{0,80}(not exist|not found|no longer|deprecated|decommissioned|retired)/i

const TOO_LONG = /context.?(length|window)|prompt is too long|too many (input )?tokens/i

function faultOf(status: number | null, body: string): ProviderFault {
  if (status === null) return 'unreachable'
  // One vendor answers 401 to a plan that is used up.
  if (status === 402 || status === 429 || (status === 401 && /quota_exceeded/.test(body))) return 'limit'
  if (status === 401) return 'key'
  if (status === 404 && /model/i.test(body)) return 'model'
  if (status === 413) return 'length'
  if (status !== 400 && status !== 422) return 'other'
  if (REFUSED_KEY.test(body)) return 'key'
  if (TOO_LONG.test(body)) return 'length'
  return NO_SUCH_MODEL.test(body) ? 'model' : 'other'
}

/** The outcome of a request that only a ready provider answers. */
export async function tested(name: string, ask: () => Promise<unknown>): Promise<ProviderTest> {
  try {
    await ask()
    return { available: true }
  } catch (error) {
    const failure = explained(name, error)
    const reason = failure instanceof VendorFailure ? failure.fault : 'other'
    return { available: false, error: forUser(failure, `test of ${name}`), reason }
  }
}

/** Ends a call before anything is sent when its key is missing or can't be sent. */
export function checkKey(key: string, missing: string): void {
  if (!key) throw new VendorFailure('key', missing)
  try {
    new Headers({ key })
    hideSecret(key)
  } catch {
    // The refusal itself would show the key.
    throw new VendorFailure(
      'key',
      "The key holds a character that can't be sent. Enter it again, without quotes or line breaks.",
    )
  }
}
