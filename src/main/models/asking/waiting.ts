import { AsyncLocalStorage } from 'node:async_hooks'
import { powerSaveBlocker } from 'electron'
import { timeAwake } from '../../frame/awake/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { tellWait, workHere } from '../../frame/work/index.ts'
import { getProvider } from '../providers/index.ts'
import { endedUnsaid, failureIn, isPassingFailure } from './adapters/failures.ts'
import type { ProviderAdapter } from './adapters/index.ts'
import type { CallOptions } from './failover.ts'
import { type Involved, isBarred } from './resolver.ts'

/** Requests to the same provider, by its id, wait in one line. */
type Provider = Pick<ProviderAdapter, 'id' | 'name' | 'type'>

/** How long a request may wait for its provider. */
export interface Patience {
  /** As `timeAwake()` tells it, which stands still while the computer sleeps. */
  readonly until: number
  /** Whether a person sits there and waits. Then this request goes before the others. */
  readonly isFirst: boolean
  /** Why it waits; null when it goes on. */
  readonly tell: (why: string | null) => void
  /** Why answers to this work have ended before they were whole. */
  readonly lost: unknown[]
}

/** So many answers may end before they are whole. The vendor has worked on each, and is paid for it. */
const MOST_LOST = 3

/** Tests shorten them, so that waiting can be tried. */
const minutes = (count: number) => count * (Number(process.env.DUVEVOV_MODEL_MINUTE_MS) || 60_000)

/** If the vendor doesn't say how long to wait: the first pause and the longest. */
const FIRST_PAUSE = 1 / 60
const LONGEST_PAUSE = 2
/** While a person sits there and waits, the provider is asked again at least this often. */
const SHORT_PAUSE = 1 / 12
/** The time between two requests that were waiting. Without it, all would come at once and be refused again. */
const LEAST_GAP = 1 / 240
const WIDEST_GAP = 1 / 30

/**
 * How long work waits for its provider: a task, which its user finds again later, for an hour; whatever a person sits
 * before, for half a minute; and what runs by itself in the background, for as long as it asks for.
 */
export function patienceHere(
  isWaitedFor: boolean,
  { onWait = () => {}, mostMinutes }: Pick<CallOptions, 'onWait' | 'mostMinutes'> = {},
): Patience | null {
  const { taskId } = workHere() ?? {}
  if (!taskId && !isWaitedFor && !mostMinutes) return null
  const ms = minutes(mostMinutes ?? (taskId ? 60 : 0.5))
  const until = timeAwake() + ms
  const end = () =>
    new Date(Date.now() + until - timeAwake()).toLocaleTimeString('en-GB', { timeStyle: 'short' })
  const tellTask = (why: string | null) =>
    tellWait(taskId ?? '', why && `${why}. It is asked again until ${end()}, and this goes on by itself.`)
  return {
    until,
    isFirst: !taskId && isWaitedFor,
    tell: taskId ? tellTask : onWait,
    lost: [],
  }
}

interface Waiter {
  readonly isFirst: boolean
  /** Which of the user's providers it waits for. */
  readonly providerId: string | undefined
  readonly work: Involved | undefined
  readonly go: () => void
}

/** The requests that wait for one provider, and what is known of how much it takes. */
interface Line {
  readonly waiters: Waiter[]
  /** Until then no request is sent, since the provider has asked for that, or since we guess so. */
  opensAt: number
  isGuess: boolean
  /** How long to wait after the next refusal, if the provider doesn't say. It doubles until a request is taken. */
  pause: number
  refusal?: unknown
  refusedAt: number
  /** When each request of the last minute was sent, without the refused ones. */
  readonly sent: number[]
  /** How much time lies between two requests that were waiting, and when the last one went out. */
  gap: number
  wentAt: number
  timer?: NodeJS.Timeout
}

/** By the ids of the providers. */
const lines = new Map<string, Line>()

function lineOf({ id }: Provider): Line {
  const known = lines.get(id)
  if (known) return known
  const never = -Infinity
  const line: Line = {
    waiters: [],
    opensAt: never,
    isGuess: true,
    pause: minutes(FIRST_PAUSE),
    refusedAt: never,
    sent: [],
    gap: minutes(LEAST_GAP),
    wentAt: never,
  }
  lines.set(id, line)
  return line
}

/** When a refused request may go out again. Whoever sits there doesn't wait for all of a guessed pause. */
const opensFor = ({ opensAt, isGuess, refusedAt }: Line, { isFirst }: Patience): number =>
  isFirst && isGuess ? Math.min(opensAt, refusedAt + minutes(SHORT_PAUSE)) : opensAt

/** Whether one provider takes a refused request again before another does. */
export function isFreeBefore(one: Provider, other: Provider, patience: Patience): boolean {
  return opensFor(lineOf(one), patience) < opensFor(lineOf(other), patience)
}

/** Whether it makes sense to ask a provider again that has refused this work for such a reason. */
export function mayAskAgain(provider: Provider, refusal: unknown, patience: Patience): boolean {
  const now = performance.now()
  const isInTime = Math.max(opensFor(lineOf(provider), patience) - now, 0) < patience.until - timeAwake()
  return isInTime && isPassingFailure(refusal, provider) && !isTooOften(refusal, patience)
}

const isTooOften = (refusal: unknown, patience: Patience | null): boolean =>
  patience !== null && patience.lost.length >= MOST_LOST && patience.lost.includes(refusal)

interface Asking {
  readonly patience: Patience | null
  /**
   * The user can remove or switch off this provider while it is waited for. Then `GoneMeanwhile` is thrown, and
   * `choosingAnew` has to be around the call to begin with another one.
   */
  readonly providerId?: string | undefined
  /** Whose work it is: they can lose the right to this provider meanwhile, which is the same as if it was removed. */
  readonly work?: Involved | undefined
  readonly signal?: AbortSignal | undefined
  /** It has refused this very request, which is sent again only once it takes any. */
  readonly wasRefused?: boolean
  /** Whether another provider could take over. If so, nothing waits. */
  readonly hasOther?: () => boolean
  /** Whether to ask again after this failure. */
  readonly passes?: (error: unknown) => boolean
  /** Drops half an answer, since a new one begins. Absent where somebody reads along: then half an answer is the last. */
  readonly drop?: (() => void) | undefined
}

/** The user has removed the provider, switched it off, or keeps this work from it. */
export const isProviderGone = (providerId: string, work: Involved = { agent: null }): boolean =>
  !getProvider(providerId)?.enabled || isBarred(providerId, work)

export class GoneMeanwhile extends ExplainedError {}

export function requireThere({ name }: Pick<Provider, 'name'>, providerId: string, work?: Involved): void {
  if (isProviderGone(providerId, work)) {
    throw new GoneMeanwhile(`${name} was removed or switched off while it was waited for.`)
  }
}

const asked = new AsyncLocalStorage<Pick<Asking, 'providerId' | 'work'>>()

/** Names the provider and the work for all requests within the call, which can't pass them on themselves. */
export const onBehalfOf = <T>(providerId: string, work: Involved, ask: () => Promise<T>): Promise<T> =>
  asked.run({ providerId, work }, ask)

/**
 * Asks a provider. If it refuses for now, waits for its turn and asks again, also after half an answer that nobody has
 * read. While the provider takes requests, none has to wait for another.
 */
export async function* untilTaken<T>(
  provider: Provider,
  {
    patience,
    providerId = asked.getStore()?.providerId,
    work = asked.getStore()?.work,
    signal,
    wasRefused = false,
    hasOther = () => false,
    passes = error => isPassingFailure(error, provider),
    drop,
  }: Asking,
  ask: () => AsyncGenerator<T, void, undefined>,
): AsyncGenerator<T, void, undefined> {
  const line = lineOf(provider)
  stayAwake()
  let refusal = (wasRefused ? isShut(line) : isClosed(line, patience)) ? line.refusal : undefined
  let hasBegun = false
  /** What was written is kept until more comes: it may be most of the answer. */
  let hasHalf = false
  try {
    for (;;) {
      if (refusal) {
        if (!patience || hasOther()) throw refusal
        patience.tell(whyWaiting(provider, refusal))
        await turn(line, refusal, { ...patience, providerId, work }, signal)
        if (providerId) requireThere(provider, providerId, work)
      }
      const sentAt = send(line)
      try {
        for await (const piece of ask()) {
          if (!hasBegun) take(line, sentAt)
          if (!hasBegun) patience?.tell(null)
          if (hasHalf) drop?.()
          hasHalf = false
          hasBegun = true
          yield piece
        }
        if (hasHalf) drop?.()
        return
      } catch (error) {
        if ((hasBegun && !drop) || signal?.aborted || !passes(error)) throw error
        if (patience) console.warn('[models] Not answered yet:', error)
        refuse(line, error, sentAt, refusal !== undefined)
        if (hasBegun || endedUnsaid(error)) patience?.lost.push(error)
        if (isTooOften(error, patience)) throw error
        hasHalf ||= hasBegun
        hasBegun = false
        refusal = error
      }
    }
  } finally {
    mayRest()
    if (!hasBegun) patience?.tell(null)
  }
}

/** How many requests are under way, and what keeps the computer awake for them. */
let underWay = 0
let blocker: number | undefined
let rest: NodeJS.Timeout | undefined

/** Nobody may touch the keyboard while agents work, and the system would send the computer to sleep. */
function stayAwake(): void {
  underWay++
  clearTimeout(rest)
  blocker ??= powerSaveBlocker.start('prevent-app-suspension')
}

/** Another request often follows soon, such as that of a task's next step. */
function mayRest(): void {
  underWay--
  if (underWay > 0) return
  rest = setTimeout(() => {
    if (blocker !== undefined) powerSaveBlocker.stop(blocker)
    blocker = undefined
  }, minutes(1)).unref()
}

/** For work that a vendor goes on with between two requests. */
export async function whileAwake<T>(work: () => Promise<T>): Promise<T> {
  stayAwake()
  try {
    return await work()
  } finally {
    mayRest()
  }
}

/** What `untilTaken` does, for an answer that comes in one piece. */
export async function wholeOnceTaken<T>(
  provider: Provider,
  asking: Asking,
  ask: () => Promise<T>,
): Promise<T> {
  const answers = untilTaken(provider, asking, async function* () {
    yield await ask()
  })
  for await (const answer of answers) return answer
  throw new Error('No answer, and no reason for it.')
}

/** Work that waited for a provider which the user has removed meanwhile begins again, with another one. */
export async function* choosingAnew<T>(
  begin: () => AsyncGenerator<T, void, undefined>,
): AsyncGenerator<T, void, undefined> {
  try {
    yield* begin()
  } catch (error) {
    if (!(error instanceof GoneMeanwhile)) throw error
    yield* choosingAnew(begin)
  }
}

function send({ sent }: Line): number {
  const now = performance.now()
  while ((sent[0] ?? now) < now - minutes(1)) sent.shift()
  sent.push(now)
  return now
}

/**
 * Whether a new request has to wait, too. A fault may have been of one request only, so the next one is sent. So is
 * that of a person who sits there, unless the vendor itself has asked for a pause.
 */
function isClosed(line: Line, patience: Patience | null): boolean {
  if (line.isGuess && (patience?.isFirst || !isBusy(line.refusal))) return false
  return isShut(line)
}

const isShut = ({ waiters, opensAt }: Line): boolean => waiters.length > 0 || performance.now() < opensAt

const isBusy = (refusal: unknown) => failureIn(refusal)?.fault === 'busy'

function whyWaiting({ name }: Provider, refusal: unknown): string {
  if (isBusy(refusal)) return `${name} takes no more requests for now`
  return failureIn(refusal)?.refusal.status ? `${name} has a fault` : `${name} can't be reached`
}

function take(line: Line, sentAt: number): void {
  if (sentAt <= line.refusedAt) return
  line.pause = minutes(FIRST_PAUSE)
  if (!line.isGuess) return
  line.opensAt = performance.now()
  schedule(line)
}

function refuse(line: Line, error: unknown, sentAt: number, hasWaited: boolean): void {
  const now = performance.now()
  const { status, retryAfterMs } = failureIn(error)?.refusal ?? {}
  const wasOpen = sentAt > line.refusedAt
  line.refusal = error
  line.refusedAt = now
  const place = line.sent.indexOf(sentAt)
  if (place >= 0) line.sent.splice(place, 1)
  if (!hasWaited) {
    // What the vendor takes in a minute, spread over the next ones, with some room for whoever comes first.
    const even = minutes(1.1) / Math.max(line.sent.length, 1)
    line.gap = Math.min(Math.max(status === 429 ? even : 0, minutes(LEAST_GAP)), minutes(WIDEST_GAP))
  }
  // Requests that were under way together and were all refused lengthen the pause only once.
  if (retryAfterMs) line.opensAt = Math.max(line.opensAt, now + retryAfterMs)
  else if (wasOpen) {
    line.opensAt = now + line.pause
    line.pause = Math.min(line.pause * 2, minutes(LONGEST_PAUSE))
  }
  line.isGuess = !retryAfterMs
  schedule(line)
}

function schedule(line: Line): void {
  clearTimeout(line.timer)
  if (line.waiters.length === 0) return
  const at = Math.max(line.opensAt, line.wentAt + line.gap)
  line.timer = setTimeout(letNextGo, Math.max(at - performance.now(), 0), line)
}

function letNextGo(line: Line): void {
  const index = line.waiters.findIndex(({ isFirst }) => isFirst)
  const [waiter] = line.waiters.splice(Math.max(index, 0), 1)
  line.wentAt = performance.now()
  waiter?.go()
  schedule(line)
}

/**
 * Waits until this request may be sent. Fails with the refusal once its time is up, or at once if the provider stays
 * closed for longer than that.
 */
function turn(
  line: Line,
  refusal: unknown,
  patience: Patience & Pick<Waiter, 'providerId' | 'work'>,
  signal: AbortSignal | undefined,
): Promise<void> {
  const { isFirst, until, providerId, work } = patience
  const now = performance.now()
  line.opensAt = opensFor(line, patience)
  return new Promise((resolve, reject) => {
    const waiter = { isFirst, providerId, work, go: () => settle(resolve) }
    const settle = (end: () => void) => {
      clearTimeout(late)
      signal?.removeEventListener('abort', abort)
      const index = line.waiters.indexOf(waiter)
      if (index >= 0) line.waiters.splice(index, 1)
      end()
    }
    const abort = () => settle(() => reject(signal?.reason))
    const staysShut = line.opensAt - now > until - timeAwake()
    let late: NodeJS.Timeout | undefined
    // The timer goes on while the computer sleeps, and that time doesn't count.
    const look = () => {
      const left = staysShut ? 0 : until - timeAwake()
      if (left > 0) late = setTimeout(look, left)
      else settle(() => reject(refusal))
    }
    signal?.addEventListener('abort', abort)
    line.waiters.push(waiter)
    if (signal?.aborted) abort()
    else look()
    schedule(line)
  })
}

/** What waits for a provider that is gone looks for another one at once. */
export function leaveGone(): void {
  const all = [...lines.values()].flatMap(({ waiters }) => waiters)
  for (const { providerId, work, go } of all) if (providerId && isProviderGone(providerId, work)) go()
}

/**
 * The user has changed something about the provider, such as its key. What waits for it is sent again, or looks for
 * another one.
 */
export function tryAgain(providerId: string): void {
  leaveGone()
  const line = lines.get(providerId)
  if (!line) return
  line.opensAt = performance.now()
  schedule(line)
}
