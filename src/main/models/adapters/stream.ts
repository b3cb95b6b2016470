import { ExplainedError } from '../../errors/index.ts'
import { explained } from './failures.ts'

/** How a vendor's stream is understood, one line after the other. */
export interface Answer {
  /** Takes a line in, and gives the text that it adds. */
  readonly take: (line: string) => string | undefined
  /** "open": more has to come. "whole": more may come. "over": nothing will. */
  readonly state: () => 'open' | 'whole' | 'over'
  /** Whether the vendor ended it because it had grown as long as it may. */
  readonly isCutOff: () => boolean
}

interface Asked {
  readonly name: string
  readonly ask: (signal: AbortSignal) => Promise<Response>
  readonly answer: Answer
  readonly onCutOff: () => void
  readonly signal?: AbortSignal
}

/** How long the connection may take to come free after the last word, before it is closed. */
const FAREWELL_MS = 100

/** For how long a vendor may send nothing at all. */
export const silenceLimit = () => Number(process.env.DUVEVOV_MODEL_SILENCE_MS) || 5 * 60_000

/** Sends a request and yields the answer's text as it arrives. Only an answer that the vendor completed ends well. */
export async function* streamAnswer({ name, ask, answer, onCutOff, signal }: Asked) {
  signal?.throwIfAborted()
  const call = new AbortController()
  let cancelled = false
  const cancel = () => {
    cancelled = true
    call.abort(signal?.reason)
  }
  signal?.addEventListener('abort', cancel)
  const limit = silenceLimit()
  // Time that the reader takes for itself between two pieces is no silence of the vendor.
  let waiting = true
  const silence = setTimeout(() => (waiting ? call.abort(silent(name, limit)) : silence.refresh()), limit)
  try {
    const reader = (await ask(call.signal)).body?.getReader()
    const decoder = new TextDecoder()
    let rest = ''
    while (reader && answer.state() !== 'over') {
      waiting = true
      silence.refresh()
      const { done, value } = await reader.read().catch(cause => {
        throw brokenOff(name, cause)
      })
      waiting = false
      if (done) {
        takeUnfinished(answer, rest)
        break
      }
      const lines = (rest + decoder.decode(value, { stream: true })).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines) {
        const text = answer.take(line)
        if (!text) continue
        yield text
        if (cancelled) throw signal?.reason
      }
    }
    if (answer.state() === 'open') throw brokenOff(name)
    if (answer.isCutOff()) onCutOff()
    if (reader) await leave(reader, call)
  } catch (error) {
    if (call.signal.aborted) throw call.signal.reason
    throw explained(name, error)
  } finally {
    clearTimeout(silence)
    signal?.removeEventListener('abort', cancel)
    call.abort()
  }
}

/** A last line without its end adds no text, but it can say that the answer is complete. */
function takeUnfinished(answer: Answer, line: string): void {
  try {
    answer.take(line)
  } catch {
    // Half a line: the answer stays open, which is a failure of its own.
  }
}

/** The record of a server-sent event. An error that the vendor reports in its stream ends the call. */
export function parseEvent<T>(name: string, data: string): T {
  const event = parse<T & { readonly error?: { readonly message?: string } | string | null }>(name, data)
  const { error } = event
  if (!error) return event
  const reason = typeof error === 'string' ? error : (error.message ?? JSON.stringify(error))
  throw new ExplainedError(reason, `${name} could not finish its answer: ${reason}`)
}

function parse<T>(name: string, data: string): T {
  try {
    return JSON.parse(data)
  } catch (cause) {
    const unreadable = `${name} sent an answer that can't be read. Try again.`
    throw new ExplainedError(unreadable, unreadable, { cause })
  }
}

/** Reads on to the end of the body, so that the connection can serve the next call. The answer is complete already. */
async function leave(reader: ReadableStreamDefaultReader, call: AbortController): Promise<void> {
  const late = setTimeout(() => call.abort(), FAREWELL_MS)
  try {
    while (!(await reader.read()).done);
  } catch {
  } finally {
    clearTimeout(late)
  }
}

const brokenOff = (name: string, cause?: unknown) =>
  new ExplainedError(
    `${name} closed the connection in the middle of its answer`,
    `${name} broke off in the middle of its answer. Try again.`,
    { cause },
  )

const silent = (name: string, ms: number) =>
  new ExplainedError(
    `${name} sent nothing for ${ms / 1000} seconds`,
    `${name} stopped answering. Try again, or choose another provider.`,
  )
