import { subscribe } from 'node:diagnostics_channel'
import type { ProviderFault, ProviderTest, ProviderType, ProviderVendor } from '../../../../contract/index.ts'
import { VENDORS } from '../../../../contract/vendors.ts'
import { ExplainedError, forUser, hideSecret } from '../../../frame/errors/index.ts'
import { encryptionAdvice, HttpError, reasonIn, rootOf, wellFormedJson } from '../../../frame/http/index.ts'
import { workHere } from '../../../frame/work/index.ts'
import type { ProviderAdapter } from './types.ts'

/** What a refusal says beside its reason. */
interface Refusal {
  readonly status?: number
  /** How long the vendor wants to be left alone. */
  readonly retryAfterMs?: number | undefined
  /** When that time ends, for the user: until then, another try meets the same refusal. */
  readonly retryAt?: Date | undefined
}

interface Background extends ErrorOptions {
  readonly refusal?: Refusal
  readonly line?: string | undefined
}

/** A vendor that didn't do what it was asked, with what stood in the way. */
export class VendorFailure extends ExplainedError {
  readonly fault: ProviderFault
  readonly refusal: Refusal
  override readonly line: string | undefined

  constructor(
    fault: ProviderFault,
    message: string,
    sentence = message,
    { refusal = {}, line, ...options }: Background = {},
  ) {
    super(message, sentence, options)
    this.fault = fault
    this.refusal = refusal
    this.line = line
  }
}

/** The vendor's failure that led to this one, if any did. */
export const failureIn = (error: unknown): VendorFailure | undefined =>
  error instanceof VendorFailure ? error : error instanceof Error ? failureIn(error.cause) : undefined

/** Whether the model couldn't hold what it was given. */
export const isTooLong = (error: unknown): boolean => failureIn(error)?.fault === 'length'

/** Whether the same request may well be answered in a while. */
export function isPassingFailure(error: unknown, { type }: { readonly type: ProviderType }): boolean {
  const { fault, refusal } = failureIn(error) ?? {}
  if (fault === 'busy' || fault === 'unreachable') return true
  // A server of the user's own that isn't running, or has crashed, needs the user.
  return type === 'cloud' && (fault === 'absent' || refusal?.status === 500)
}

/** Why a request never left: nobody was reached, or only the proxy, or the encryption didn't come about. */
const UNSENT =
  /answered in place of|ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOST|ENETUN|ENETDOWN|ETIMEDOUT|CONNECT_TIMEOUT|UND_ERR_PRX|HTTP Tunneling|before secure TLS/

/** Failures to connect. Networks that want a sign-in first, and firewalls, reset these like any other connection. */
const unconnected = new WeakSet<object>()
subscribe('undici:client:connectError', told => unconnected.add((told as { readonly error: Error }).error))

const isUnconnected = (error: unknown): boolean =>
  error instanceof Error && (unconnected.has(error) || isUnconnected(error.cause))

/** Whether the vendor may have worked on an answer of which nothing came, since something ended the connection first. */
export function endedUnsaid(error: unknown): boolean {
  const failure = failureIn(error)
  const { status } = failure?.refusal ?? {}
  // What is busy has said so, and done nothing.
  if (!failure || status || failure.fault === 'busy') return status === 504 || status === 524
  return !isUnconnected(failure) && !encryptionAdvice(failure) && !UNSENT.test(trailOf(failure))
}

const trailOf = ({ code, message, cause }: NodeJS.ErrnoException): string =>
  `${code} ${message}\n${cause instanceof Error ? trailOf(cause) : ''}`

/**
 * A `fetch` for the vendors' clients. They lose the reason of a refusal that isn't worded as they expect, so it is read
 * here.
 */
export const fetchOrRefuse = async (...[input, init]: Parameters<typeof fetch>): Promise<Response> =>
  orRefused(await fetch(input, wellFormed(init)))

/** Where a text was cut, half a character can be left, for which vendors refuse the whole request. */
export const wellFormed = (init: RequestInit = {}): RequestInit =>
  typeof init.body === 'string' ? { ...init, body: wellFormedJson(init.body) } : init

export async function orRefused(response: Response): Promise<Response> {
  if (response.ok) return response
  const { status, headers } = response
  const body = await response.text()
  const refusal = new HttpError(`status ${status}`, status, body.replace(WRITTEN, ''), { headers })
  bodies.set(refusal, body)
  throw refusal
}

/** What the model wrote, where a vendor repeats that in its refusal. It says nothing about the request. */
const WRITTEN = /(?<="failed_generation": ?")[^"\\]*(\\.[^"\\]*)*/

const bodies = new WeakMap<Error, string>()

/** A refusal to the letter, with what the model wrote. */
export const bodyOf = (error: Error): string => bodies.get(rootOf(error)) ?? ''

/** The failure with a sentence for the user. `name` is the vendor's, with the model that was asked. */
export function explainedFailure(name: string, error: unknown): ExplainedError {
  if (error instanceof ExplainedError && !(error instanceof HttpError)) return error
  const known = failureIn(error)
  if (known) return known
  const { cause } = error as Error
  const refusal = cause instanceof HttpError ? cause : error instanceof HttpError ? error : null
  if (refusal?.status)
    return vendorRefusal(name, refusal.status, refusal.body, { headers: refusal.headers, cause: error })
  const fault = isNobodyThere(error as Error) ? 'absent' : 'unreachable'
  const { code, message } = rootOf(error as Error)
  const isKeptNear = process.platform === 'darwin' && /EHOSTUNREACH/.test(`${code} ${message}`)
  const advice = isKeptNear ? LOCAL_NETWORK : encryptionAdvice(error)
  return new VendorFailure(fault, (error as Error).message, SENTENCES[fault](name, advice ?? '', null, ''), {
    cause: error,
    line: code && lineFor(name, message || code),
  })
}

/** What a vendor answers in place of what it was asked for. */
export function vendorRefusal(
  name: string,
  status: number,
  body: string,
  { headers, cause }: ErrorOptions & { readonly headers?: Headers | undefined } = {},
): VendorFailure {
  if (status === 400 && GARBLED_CALL.test(body)) return new StrayCall(name)
  const reason = reasonIn(body)
  const fault = faultOf(status, body)
  const say = status >= 500 ? SENTENCES.other : SENTENCES[fault]
  const message = `${status} ${reason}`.trim()
  const request = requestId(body, headers)
  const retryAfterMs = retryAfter(body, headers)
  const retryAt = retryAfterMs === undefined ? undefined : new Date(Date.now() + retryAfterMs)
  return new VendorFailure(fault, message, say(name, reason && `: ${reason}`, status, body), {
    cause,
    refusal: { status, retryAfterMs, retryAt },
    line: lineFor(name, request ? `${message} (request ${request})` : message),
  })
}

/** The line in the log. It has the task's id, by which the log and the task can be brought together. */
function lineFor(name: string, answer: string): string {
  const { taskId } = workHere() ?? {}
  return `${taskId ? `task ${taskId}: ` : ''}${name}: ${answer}`
}

/** macOS keeps a program from other computers nearby until the user allows it, and says only that there is no way. */
const LOCAL_NETWORK =
  'If so, allow DuvevOV in System Settings → Privacy & Security → Local Network, then try again.'

const HOME_CODES = /ECONNREFUSED|EHOSTUNREACH|EHOSTDOWN/

/** Mostly a server on this computer that wasn't started. */
function isNobodyThere({ message, cause }: Error): boolean {
  const code = String((cause as { code?: unknown } | undefined)?.code)
  return HOME_CODES.test(`${message} ${code}`) || (cause instanceof Error && isNobodyThere(cause))
}

/** Vendors give it in seconds, in thousandths or as a date; one writes it into its reason. */
function retryAfter(body: string, headers?: Headers): number | undefined {
  const exact = Number(headers?.get('retry-after-ms'))
  if (exact > 0) return exact
  const given = headers?.get('retry-after') ?? /"retryDelay": ?"([\d.]+)s"/.exec(body)?.[1]
  if (!given) return undefined
  const ms = Number.isNaN(Number(given)) ? Date.parse(given) - Date.now() : Number(given) * 1000
  return ms > 0 ? ms : undefined
}

/** The vendor's own name for the request. */
const requestId = (body: string, headers?: Headers): string | undefined =>
  headers?.get('request-id') ?? headers?.get('x-request-id') ?? /"request_id": ?"([^"]+)"/.exec(body)?.[1]

export function noModel(vendor: ProviderVendor): VendorFailure {
  const { name, firstModel = 'add one there' } = VENDORS[vendor]
  return new VendorFailure('model', `${name} has no model that can chat: ${firstModel}, then try again.`)
}

/** A server on this computer that has no model of its own. `model` is one in the cloud that the user may choose. */
export function onlyInCloud(vendor: ProviderVendor, model: string): VendorFailure {
  const { name, firstModel = 'add one there' } = VENDORS[vendor]
  const choice = model && ` To use ${model}, enter it as the model in Settings → Providers.`
  return new VendorFailure(
    'model',
    `${name} has no model on this computer, only in the cloud: ${firstModel}, then try again.${choice}`,
  )
}

/**
 * Something answers in the vendor's place, such as the sign-in page of a network, which meets every request with
 * success.
 */
export function notTheVendor({ name, vendor, type }: Named, fault: ProviderFault = 'other') {
  const check = "Check the provider's address, then try again."
  if (type === 'local') {
    return new VendorFailure('other', `Another program answered in place of ${name}. ${check}`)
  }
  const page = `Something else answered in place of ${name}, perhaps a sign-in page of your network.`
  const signIn = 'Sign in there with your browser, then try again.'
  return new VendorFailure(fault, `${page} ${VENDORS[vendor].address ? signIn : check}`)
}

type Named = Pick<ProviderAdapter, 'name' | 'vendor' | 'type'>

/** Whether a page to read has come as the answer, as far as its type tells. */
export const isPage = ({ headers }: Response) => /^text\/html/i.test(headers.get('content-type') ?? '')

/**
 * `fetchOrRefuse` for a vendor whose address is known. Where a page comes as the answer, the vendor wasn't reached, and may
 * be in a while. Servers of the user's own can call anything a page.
 */
export const fetchFrom =
  (vendor: Named): typeof fetch =>
  async (...asked) => {
    const answer = await fetchOrRefuse(...asked)
    if (!VENDORS[vendor.vendor].address || !isPage(answer)) return answer
    await answer.body?.cancel()
    throw notTheVendor(vendor, 'unreachable')
  }

/** The model broke off while it wrote the input for a tool, and half an input can't be used. */
export const brokenChoice = (name: string) =>
  new VendorFailure('other', `${name} broke off while it chose what to do. Try again.`)

/** The model has called a tool that it wasn't offered, or has garbled the call. Asked again, it mostly does well. */
export class StrayCall extends VendorFailure {
  constructor(name: string) {
    super(
      'other',
      `${name} called a tool in a way that can't be followed. Try again, or choose another model.`,
    )
  }
}

/** The vendor has reported a failure in the middle of its answer, and no status for it. */
export class UnfinishedAnswer extends VendorFailure {}

/**
 * Whether the model's answer went wrong on the way, and mostly does well when it is asked for again. A server of the user's
 * own ends one that it can't read, in as many words as there are servers. Elsewhere, that can also be one that was flagged.
 */
export function isAnswerGarbled(error: unknown, { type }: Pick<ProviderAdapter, 'type'>): boolean {
  const failure = failureIn(error)
  if (failure instanceof StrayCall) return true
  const isEnded = failure instanceof UnfinishedAnswer || failure?.refusal.status === 500
  return type === 'local' && isEnded && failure.fault === 'other'
}

const SENTENCES: Readonly<
  Record<ProviderFault, (name: string, why: string, status: number | null, body: string) => string>
> = {
  key: (name, why) => `${name} refused the key${why}. Enter it again in Settings → Providers.`,
  model: (name, why) => `${name} is not available${why}. Choose another model in Settings → Providers.`,
  credit: (name, why) =>
    `Your credit at ${name} is used up${why}. Add some in your account there, or choose another provider.`,
  busy: (name, why) =>
    `${name} takes no more requests for now${why}. Wait a while, or check your plan there.`,
  length: (name, why) => `This is too long for ${name}${why}. Shorten it, or choose a model that holds more.`,
  absent: (name, advice) =>
    `${name} can't be reached. Is it running? ${advice || 'Start it, then try again.'}`,
  unreachable: (name, advice) =>
    `${name} can't be reached. ${advice || "Check the connection and the provider's address."}`,
  other: (name, why, status, body) => {
    if (status === 429 && NOT_IN_PLAN.test(body)) {
      return `Your plan at ${name} doesn't include this. Change it in your account there, or choose another model or provider.`
    }
    const first = status === 404 ? 'Check the address' : 'Try again later'
    const advice = NOT_ALLOWED.test(why) ? 'Change that in your account there' : first
    return `${name} answered ${status}${why}. ${advice}, or choose another model or provider.`
  },
}

const GARBLED_CALL = /failed to call a function/i

/** Some vendors answer 400 to a key that they don't know. */
const REFUSED_KEY = /api.?key/i

/** Vendors have no common word for a model that they don't have, or have no more. */
const NO_SUCH_MODEL =
  /model_not_found|invalid_model|model_not_available|model_decommissioned|"param": ?"model"|model is required|not a (valid|chat) model|does not support chat|model.{0,80}(not exist|not found|no longer|deprecated|decommissioned|retired)/i

const TOO_LONG =
  /context.?(length|window|size)|prompt is too long|maximum prompt length|n_ctx|too many (input )?tokens|input token count|range of input length/i

/** Whether a vendor is only busy, though it speaks of too many tokens. That can come under any status. */
export const isTooMuchForNow = (report: string): boolean => /too many tokens[^.]*\bwait\b/i.test(report)

/** Whether a vendor says that its model couldn't hold the request. */
export const isTooLongFor = (report: string): boolean => TOO_LONG.test(report) && !isTooMuchForNow(report)

/** The vendor has the model, and the user's account there doesn't allow it. */
const NOT_ALLOWED = /data policy/i

/** The plan takes not a single request for this, though the vendor says when to ask again. */
const NOT_IN_PLAN = /limit: 0\b(?!\.)/i

/** The request alone is more than the plan takes in a minute, so it would never be taken, however long it waits. */
const TOO_LARGE = /request too large/i

/** Only some vendors answer 402 to an account without credit. "quota" alone also stands for too many requests. */
const NO_CREDIT =
  /insufficient_quota|credit balance is too low|credits? (is|are) (depleted|used up|exhausted)|(insufficient|out of|no|all available) (credits?|balance|funds)|doesn't have any credits|billing_not_active|Arrearage/i

function faultOf(status: number, body: string): ProviderFault {
  if (status === 402 || (status === 401 && /quota_exceeded/.test(body))) return 'credit'
  if ([400, 403, 429].includes(status) && NO_CREDIT.test(body)) return 'credit'
  if (status === 429 && TOO_LARGE.test(body)) return 'length'
  if (status === 429 && NOT_IN_PLAN.test(body)) return 'other'
  if (status === 408 || status === 429 || status > 501 || isTooMuchForNow(body)) return 'busy'
  if (status === 401) return 'key'
  if (status === 403 && /model_not_found/.test(body)) return 'model'
  // A path that isn't there may be that of the list of models.
  if (status === 404 && /(?<!\/)model/i.test(body) && !NOT_ALLOWED.test(body)) return 'model'
  if (status === 413) return 'length'
  if (status !== 400 && status !== 422) return 'other'
  if (REFUSED_KEY.test(body)) return 'key'
  if (TOO_LONG.test(body)) return 'length'
  return NO_SUCH_MODEL.test(body) ? 'model' : 'other'
}

/** The outcome of a request that only a ready provider answers. */
export async function testOutcome(name: string, ask: () => Promise<unknown>): Promise<ProviderTest> {
  try {
    await ask()
    return { available: true }
  } catch (error) {
    const failure = explainedFailure(name, error)
    const reason = failure instanceof VendorFailure ? failure.fault : 'other'
    return { available: false, error: forUser(failure, `test of ${name}`), reason }
  }
}

/** A key, or where it is read once it's needed: the system's keychain can be locked until then. */
export type Key = string | null | (() => string | null)

export const keyOf = (key: Key): string => ((typeof key === 'function' ? key() : key) ?? '').trim()

/** Ends a call before anything is sent when its key is missing or can't be sent. */
export function checkedKey(key: string, missing: string): string {
  if (!key) throw new VendorFailure('key', missing)
  try {
    new Headers({ key })
    hideSecret(key)
    return key
  } catch {
    // The refusal itself would show the key.
    throw new VendorFailure(
      'key',
      "The key holds a character that can't be sent. Enter it again, without quotes or line breaks.",
    )
  }
}
