import { ExplainedError } from '../../errors/index.ts'
import { HttpError } from '../../http/index.ts'

/** What both vendor clients put on their errors. */
interface VendorError extends Error {
  readonly status?: number
  readonly error?: { readonly message?: unknown; readonly error?: { readonly message?: unknown } }
}

/** Some vendors answer 400 to a key that they don't know. */
const REFUSED_KEY = /api.?key/i

/** The failure as the vendor's client worded it, with a sentence for the user. */
export function explained(name: string, error: unknown): Error {
  if (error instanceof ExplainedError || error instanceof HttpError) return error
  const failure = error as VendorError
  return new ExplainedError(failure.message, sentence(name, failure), { cause: error })
}

function sentence(name: string, { status, message, error }: VendorError): string {
  if (status === undefined)
    return `${name} can't be reached. Check the connection and the provider's address.`
  const text = error?.error?.message ?? error?.message
  const reason = typeof text === 'string' ? `: ${text.trim().replace(/\.$/, '').slice(0, 300)}` : ''
  if (status === 401 || (status === 400 && REFUSED_KEY.test(message))) {
    return `${name} refused the key${reason}. Enter it again in Settings → Providers.`
  }
  if (status === 402 || status === 429) {
    return `${name} takes no more requests for now${reason}. Wait a while, or check your plan there.`
  }
  return `${name} answered ${status}${reason}. Try again later, or choose another model or provider.`
}
