import { ExplainedError } from '../errors/index.ts'
import { type Outgoing, send } from '../http/index.ts'
import { silenceLimit } from '../models/index.ts'

export interface VendorAnswer {
  readonly status: number
  readonly headers: Headers
  readonly body: Buffer
}

/** The whole answer, whatever its status. It can take long, but not fall silent; redirects are the caller's matter. */
export async function httpsRequest(url: string, outgoing: Outgoing = {}): Promise<VendorAnswer> {
  const limit = silenceLimit()
  const silence = new AbortController()
  const { status, headers, body } = await send(url, {
    ...outgoing,
    redirect: 'manual',
    timeoutMs: limit,
    signal: silence.signal,
  })
  const timer = setTimeout(() => silence.abort(), limit)
  const pieces: Uint8Array[] = []
  try {
    for await (const piece of body ?? []) {
      timer.refresh()
      pieces.push(piece)
    }
  } catch (cause) {
    const end = silence.signal.aborted ? 'stopped sending' : 'broke off'
    throw new ExplainedError(
      `${new URL(url).host} ${end} in the middle of its answer. Try again.`,
      undefined,
      { cause },
    )
  } finally {
    clearTimeout(timer)
  }
  return { status, headers, body: Buffer.concat(pieces) }
}

/** The answer's record. An error page in its place is a failure that says so. */
export function readJson<T extends object>(vendor: string, { status, body }: VendorAnswer): T {
  let reason = 'no record'
  try {
    const answer: unknown = JSON.parse(body.toString())
    if (typeof answer === 'object' && answer) return answer as T
  } catch (error) {
    reason = (error as Error).message
  }
  throw new ExplainedError(
    `${vendor} sent an answer that can't be read (status ${status}: ${reason}). Try again later.`,
  )
}
