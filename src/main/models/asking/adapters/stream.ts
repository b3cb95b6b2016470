import { ExplainedError } from '../../../frame/errors/index.ts'
import { reasonIn } from '../../../frame/http/index.ts'
import {
  explainedFailure,
  failureIn,
  isPage,
  isTooLongFor,
  isTooMuchForNow,
  StrayCall,
  UnfinishedAnswer,
  VendorFailure,
  vendorRefusal,
} from './failures.ts'
import { listenFor } from './silence.ts'
import { thinkingApart } from './thinking.ts'
import type { ChatRequest, EarlyEnd, Usage } from './types.ts'

/** What a line adds to the answer, or to the thinking before it. */
export interface Said {
  readonly text?: string | null
  readonly thinking?: string | null
}

/** How a vendor's stream is understood, one line after the other. */
export interface Answer {
  readonly take: (line: string) => Said | undefined
  /** "open": more has to come. "whole": more may come. "over": nothing will. */
  readonly state: () => 'open' | 'whole' | 'over'
  /** Why the vendor ended it before its end, if it did. */
  readonly earlyEnd: () => EarlyEnd | undefined
  /** What it has used so far, if the vendor has said so. */
  readonly usage: () => Usage | null
}

interface Asked {
  /** The vendor's name, with the model that is asked. */
  readonly name: string
  /** The address of a server of the user's own. */
  readonly server?: string | undefined
  readonly request: ChatRequest
  /** How many tokens the answer may have. */
  readonly limit: number
  readonly ask: (signal: AbortSignal) => Promise<Response>
  readonly answer: Answer
  readonly signal?: AbortSignal
}

/** How long the connection may take to come free after the last word, before it is closed. */
const FAREWELL_MS = 100

/** Sends a request and yields the answer's text as it arrives. Only an answer that the vendor completed ends well. */
export async function* streamAnswer({ name, server, request, limit, ask, answer, signal }: Asked) {
  signal?.throwIfAborted()
  const call = new AbortController()
  let cancelled = false
  const cancel = () => {
    cancelled = true
    call.abort(signal?.reason)
  }
  signal?.addEventListener('abort', cancel)
  const silence = listenFor({ name, server, end: reason => call.abort(reason) })
  let hasText = false
  /** What has come at once is passed on at once: each piece has a long way through many hands. */
  let text = ''
  const { think, take, end } = thinkingApart(request.onThinking, () => {
    if (hasText) request.onNewAnswer?.()
    hasText = false
    text = ''
  })
  try {
    const response = await ask(call.signal)
    const reader = response.body?.getReader()
    silence.heard()
    const decoder = new TextDecoder()
    let rest = ''
    while (reader && answer.state() !== 'over') {
      const { done, value } = await reader.read().catch(cause => {
        throw brokenOff(name, cause)
      })
      if (done) {
        takeUnfinished(answer, rest)
        break
      }
      const lines = (rest + decoder.decode(value, { stream: true })).split('\n')
      rest = lines.pop() ?? ''
      if (lines.length === 0 || lines.some(isNews)) silence.heard()
      text = ''
      let failure: { readonly error: unknown } | undefined
      try {
        for (const line of lines) {
          const said = answer.take(line)
          think(said?.thinking ?? '')
          // This can also take away what there was.
          const added = take(said?.text ?? '')
          text += added
        }
      } catch (error) {
        failure = { error }
      }
      if (text) {
        hasText = true
        silence.pause()
        yield text
        if (cancelled) throw signal?.reason
        silence.heard()
      }
      if (failure) throw failure.error
    }
    if (answer.state() === 'open') throw isPage(response) && !hasText ? wrongPlace(name) : brokenOff(name)
    const held = end()
    if (held) yield held
    const why = answer.earlyEnd()
    if (why && !(hasText || held)) throw new Unanswered(name, why, limit)
    if (why) request.onCutOff?.(limit, why)
    if (reader) await leave(reader, call)
  } catch (error) {
    if (call.signal.aborted) throw call.signal.reason
    throw explainedFailure(name, error)
  } finally {
    end()
    const used = answer.usage()
    if (used || hasText || answer.state() !== 'open') request.onUsage?.(used)
    silence.stop()
    signal?.removeEventListener('abort', cancel)
    call.abort()
  }
}

/** Some vendors report nothing but zeros. */
export const usageOf = (inputTokens = 0, outputTokens = 0): Usage | null =>
  inputTokens + outputTokens > 0 ? { inputTokens, outputTokens } : null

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
  const event = parse<T & { readonly error?: unknown }>(name, data)
  if (event.error) throw reportedFailure(name, data, event.error)
  return event
}

/** The status that a refusal would have, where its stream had begun already. */
const STATUSES: Readonly<Record<string, number>> = {
  billing_error: 402,
  rate_limit_error: 429,
  api_error: 500,
  server_error: 500,
  overloaded_error: 529,
}

/** A vendor's report of a failure on the way, in whatever shape. */
export function reportedFailure(name: string, report: string, error: unknown): ExplainedError {
  const { code, type } = error as { readonly code?: unknown; readonly type?: unknown }
  const told = isTooMuchForNow(report) ? 429 : Number(code) || STATUSES[String(type)]
  // Some servers load a model only for the first request, and with less room than it needs.
  const status = told !== 429 && isTooLongFor(report) ? 400 : told
  if (status) return vendorRefusal(name, status, report)
  const reason = reasonIn(report) || 'no reason given'
  return new UnfinishedAnswer('other', reason, `${name} could not finish its answer: ${reason}.`)
}

function parse<T>(name: string, data: string): T {
  try {
    return JSON.parse(data)
  } catch (cause) {
    const unreadable = `${name} sent an answer that can't be read. Try again.`
    throw new ExplainedError(unreadable, unreadable, { cause })
  }
}

/** Some vendors send signs of life while they wait, which must not put off the limit for ever. */
const isNews = (line: string) => line.trim() !== '' && !/^(:|event:)|"type": ?"ping"/.test(line)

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
  new VendorFailure(
    'unreachable',
    `${name} closed the connection in the middle of its answer`,
    `${name} broke off in the middle of its answer. Try again.`,
    { cause },
  )

const wrongPlace = (name: string) =>
  new VendorFailure(
    'other',
    `${name} answered with a web page. Check the provider's address, then try again.`,
  )

const UNANSWERED: Readonly<Record<EarlyEnd, (name: string, limit: number) => string>> = {
  length: (name, limit) =>
    `${name} used up its limit of ${limit.toLocaleString('en')} tokens before it wrote an answer. Ask for less at once, or choose another model.`,
  refused: name => `${name} declined to answer this. Put it another way, or choose another model.`,
  full: name => `This is too long for ${name}. Shorten it, or choose a model that holds more.`,
}

/** Whether a model was reached, and gave no answer. Asked the same again, it would do the same. */
export const isUnanswered = (error: unknown): boolean =>
  [Unanswered, StrayCall].some(kind => failureIn(error) instanceof kind)

/** An answer that ended before its first word. */
export class Unanswered extends VendorFailure {
  readonly why: EarlyEnd

  constructor(name: string, why: EarlyEnd, limit: number) {
    super(why === 'full' ? 'length' : 'other', UNANSWERED[why](name, limit))
    this.why = why
  }
}
