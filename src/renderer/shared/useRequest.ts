import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import { failureSentence, isDismissal, isFailure, messageOf, type Succeeded } from './failure.ts'
import { useLatest } from './useLatest.ts'

export interface Reading<T> {
  /** The newest answer. It stays while it is asked for again, and goes when the inputs change. */
  readonly value: Succeeded<T> | undefined
  /** Why the newest request failed, as a sentence. */
  readonly error: string | null
  readonly underWay: boolean
  again(): Promise<void>
  /** Puts a newer record in place, such as the stored one that a change was answered with. */
  replace(value: Succeeded<T>): void
}

interface ReadingState<T> {
  readonly value?: Succeeded<T>
  readonly error: string | null
  readonly underWay: boolean
}

const waiting = { error: null, underWay: true }

let unanswered = 0
/** Whether any view is still waiting for data. */
export const isAsking = (): boolean => unanswered > 0

/**
 * Asks the main process when the view mounts and whenever one of the inputs changes:
 * `const providers = useRequest(() => window.tavik.providers.list())`.
 * An answer that arrives after a newer one, or after the view has gone, is dropped.
 */
export function useRequest<T>(ask: () => Promise<T> | T, inputs: readonly unknown[] = []): Reading<T> {
  const [state, setState] = useState<ReadingState<T>>(waiting)
  const latestAsk = useLatest(ask)
  const newest = useRef(0)
  /** Answers to this request and earlier ones are out of date, and aren't shown any more. */
  const shown = useRef(0)

  // While rendering, so that nothing is ever drawn with the answer for other inputs.
  const [asked, setAsked] = useState(inputs)
  const current = sameInputs(asked, inputs)
  if (!current) {
    setAsked(inputs)
    setState(waiting)
  }

  const again = useCallback(async () => {
    const mine = ++newest.current
    setState(last => (last.underWay ? last : { ...last, ...waiting }))
    unanswered++
    const answer = await settled(latestAsk.current)
    unanswered--
    // An answer is shown even if a newer one is awaited. If questions come faster than answers, there would never be
    // one else.
    if (mine <= shown.current) return
    shown.current = mine
    const underWay = mine < newest.current
    if (isFailure(answer)) setState(last => ({ ...last, error: failureSentence(answer), underWay }))
    else setState({ value: answer as Succeeded<T>, error: null, underWay })
  }, [latestAsk])

  const replace = useCallback((value: Succeeded<T>) => {
    shown.current = newest.current
    setState({ value, error: null, underWay: false })
  }, [])

  // Asks in the same step that draws the new inputs, or an older answer could still slip in between.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the inputs are what the question depends on
  useLayoutEffect(() => {
    void again()
    return () => {
      shown.current = newest.current
    }
  }, [asked, again])

  const { value, error, underWay }: ReadingState<T> = current ? state : waiting
  return { value, error, underWay, again, replace }
}

export interface Action<Arguments extends unknown[], T> {
  /** Never rejects: an error arrives as a failure record. Return it from a click handler. */
  run(...args: Arguments): Promise<T | { ok: false; error: string }>
  /** Why the newest run failed, as a sentence; a dialog that the user dismissed is no failure. */
  readonly error: string | null
  readonly underWay: boolean
}

/**
 * A request that a click starts:
 * `const save = useAction((name: string) => window.tavik.agents.create({ name }))`.
 */
export function useAction<Arguments extends unknown[], T>(
  act: (...args: Arguments) => Promise<T> | T,
): Action<Arguments, T> {
  const [state, setState] = useState<{ error: string | null; underWay: boolean }>(idle)
  const latestAct = useLatest(act)
  const newest = useRef(0)

  const run = useCallback(
    async (...args: Arguments) => {
      const mine = ++newest.current
      setState(waiting)
      const answer = await settled(() => latestAct.current(...args))
      if (mine === newest.current) {
        setState({ error: isDismissal(answer) ? null : failureSentence(answer), underWay: false })
      }
      return answer
    },
    [latestAct],
  )

  return { ...state, run }
}

const idle = { error: null, underWay: false }

/** An answer in every case: what is thrown becomes a failure record. */
async function settled<T>(ask: () => Promise<T> | T): Promise<T | { ok: false; error: string }> {
  try {
    return await ask()
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

const sameInputs = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((input, index) => Object.is(input, b[index]))
