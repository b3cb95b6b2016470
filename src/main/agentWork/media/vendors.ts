import { address } from '../../frame/addresses/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { HttpError, type Outgoing, refusal, sendRequest } from '../../frame/http/index.ts'
import {
  explainedFailure,
  failureIn,
  patienceHere,
  silenceLimit,
  type Usage,
  VendorFailure,
  wholeOnceTaken,
} from '../../models/asking/index.ts'

export type MediaVendor = 'openai' | 'openrouter' | 'google'

/** Who is asked to make something, and how. */
export interface Order {
  readonly vendor: MediaVendor
  readonly apiKey: string
  readonly model: string
  readonly signal?: AbortSignal
  /** How long the vendor may be silent. If absent, as long as models may. */
  readonly timeoutMs?: number
  /** Gets what the vendor says that the request has used. */
  readonly onUsage?: (usage: Usage) => void
}

interface Request extends Outgoing {
  /** The names of the vendor and the model, for error messages. */
  readonly service: string
}

export interface VendorAnswer {
  readonly status: number
  readonly headers: Headers
  readonly body: Buffer
}

/** An address with the key in it, as Google wants it. It must never be shown. */
export function googleAddress(
  path: string,
  key: string,
  query: Readonly<Record<string, string>> = {},
): string {
  return `${address('google-generative')}/v1beta/${path}?${new URLSearchParams({ key, ...query })}`
}

/**
 * Fetches a whole answer, whatever its status. It may take long, but must not fall silent. Redirects aren't followed.
 */
export async function fetchWhole(url: string, request: Request): Promise<VendorAnswer> {
  const limit = request.timeoutMs ?? silenceLimit()
  const silence = new AbortController()
  const signal = AbortSignal.any([silence.signal, ...(request.signal ? [request.signal] : [])])
  const outgoing = { ...request, redirect: 'manual', timeoutMs: limit, signal } as const
  const { status, headers, body } = await sendRequest(url, outgoing)
  const timer = setTimeout(() => silence.abort(), limit)
  const pieces: Uint8Array[] = []
  try {
    for await (const piece of body ?? []) {
      timer.refresh()
      pieces.push(piece)
    }
  } catch (cause) {
    request.signal?.throwIfAborted()
    const end = silence.signal.aborted ? 'stopped sending' : 'broke off'
    throw new ExplainedError(`${request.service} ${end} in the middle of its answer. Try again.`, undefined, {
      cause,
    })
  } finally {
    clearTimeout(timer)
  }
  return { status, headers, body: Buffer.concat(pieces) }
}

/**
 * Fetches the body of an answer, and fails if that is a refusal. If the vendor is busy, the request is sent again for
 * as long as the task may wait.
 */
export async function fetchBytes(url: string, request: Request): Promise<Buffer> {
  const { service, signal } = request
  const vendor = { id: service, name: service, type: 'cloud' } as const
  const asking = { patience: patienceHere(false), signal, passes: isUntouched }
  return wholeOnceTaken(vendor, asking, () => fetchOnce(url, request))
}

/** Whether the vendor hasn't begun any work that would have to be paid. */
function isUntouched(error: unknown): boolean {
  if (error instanceof HttpError) return !error.wasSent
  const { fault, refusal } = failureIn(error) ?? {}
  return fault === 'busy' && [429, 503, 529].includes(refusal?.status ?? 0)
}

async function fetchOnce(url: string, request: Request): Promise<Buffer> {
  const { service } = request
  const { status, headers, body } = await fetchWhole(url, request)
  if (status === 200) return body
  const failure = explainedFailure(service, refusal(url, status, body.toString(), service, headers))
  // When something is to be made, the only thing that can be missing is the model.
  throw status === 404 && request.json
    ? new VendorFailure('model', failure.message, failure.sentence, { cause: failure })
    : failure
}

/** Fetches a JSON answer. If there is an error page instead, the failure says so. */
export async function fetchRecord<T extends object>(url: string, request: Request): Promise<T> {
  return readRecord(request.service, await fetchBytes(url, request))
}

export function readRecord<T extends object>(service: string, body: Buffer): T {
  try {
    const answer: unknown = JSON.parse(body.toString())
    if (typeof answer === 'object' && answer) return answer as T
  } catch {}
  throw new ExplainedError(`${service} sent an answer that can't be read. Try again later.`)
}
