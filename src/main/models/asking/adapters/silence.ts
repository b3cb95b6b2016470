import type { ExplainedError } from '../../../frame/errors/index.ts'
import { explainedFailure, VendorFailure } from './failures.ts'

/**
 * How long a vendor may send nothing at all. Without a graphics card, a server of the user's own can read a long text for
 * many minutes before it answers.
 */
export const silenceLimit = (isOwn = false) =>
  Number(process.env.DUVEVOV_MODEL_SILENCE_MS) || (isOwn ? 30 : 5) * 60_000

/**
 * Given to the vendors' clients to switch their own limit off: it would throw away what arrived while the computer
 * slept. This is the most that a timer can hold, some 25 days.
 */
export const NO_LIMIT = 2 ** 31 - 1

/** When each server of the user's own was last heard of, by its address. */
const heardOf = new Map<string, number>()

interface Listening {
  /** The vendor's name, with the model that is asked. */
  readonly name: string
  /** The address of a server that answers one request after the other. As long as it says anything, the others wait. */
  readonly server?: string | undefined
  readonly end: (reason: ExplainedError) => void
}

/** Ends a call whose vendor has been silent for too long. */
export function listenFor({ name, server, end }: Listening) {
  const patience = silenceLimit(server !== undefined)
  let heardAt = performance.now()
  let isPaused = false
  let isLastLook = false
  let timer = setTimeout(look, patience)

  function look(): void {
    const last = Math.max(heardAt, heardOf.get(server ?? '') ?? 0)
    const left = isPaused ? patience : last + patience - performance.now()
    // After the computer has slept, the time is up before anybody has read what had arrived. A model on it goes on reading.
    const wait = left > 1 ? left : isLastLook ? 0 : patience / (server ? 6 : 60)
    isLastLook = left <= 1
    if (wait > 0) timer = setTimeout(look, wait)
    else end(silent(name, patience))
  }

  return {
    /** The vendor has said something, and more is waited for. */
    heard(): void {
      isPaused = false
      heardAt = performance.now()
      if (server) heardOf.set(server, heardAt)
    },
    /** Time that the reader takes for itself is no silence of the vendor. */
    pause(): void {
      isPaused = true
    },
    stop: () => clearTimeout(timer),
  }
}

const silent = (name: string, ms: number) =>
  new VendorFailure(
    'absent',
    `${name} sent nothing for ${ms / 1000} seconds`,
    `${name} stopped answering. Try again, or choose another provider.`,
  )

/** Asks for an answer that comes in one piece. */
export async function withinSilence<T>(
  listening: Omit<Listening, 'end'>,
  user: AbortSignal | undefined,
  ask: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const call = new AbortController()
  const silence = listenFor({ ...listening, end: reason => call.abort(reason) })
  try {
    const answer = await ask(user ? AbortSignal.any([user, call.signal]) : call.signal)
    silence.heard()
    return answer
  } catch (error) {
    user?.throwIfAborted()
    call.signal.throwIfAborted()
    throw explainedFailure(listening.name, error)
  } finally {
    silence.stop()
  }
}
