import { useRef } from 'react'
import { failureSentence, messageOf } from '../failure.ts'

/** A handler of a view. What it returns is its answer: a promise is waited for, a failure record is a refusal. */
export type Handler<Event> = (event: Event) => unknown

/**
 * Whether a list or panel is open after a press of its opener: `onClick={event => setOpen(toggled(open, event))}`.
 * The chief can't see that it is open already and means to open it, so its press never closes one.
 */
export const isOpenAfterPress = (open: boolean, event: { readonly nativeEvent?: unknown }) =>
  !open || event.nativeEvent === undefined

let driving = false

/** Whether the handler that asks this is called for the chief, and not for what the user did. */
export const isDriven = (): boolean => driving

/** Calls a control's handler for a driver. */
export function asDriver<T>(act: () => T): T {
  driving = true
  try {
    return act()
  } finally {
    driving = false
  }
}

/** Waits for the view's answer on behalf of a driver, and throws if it is a refusal. */
export async function requireAccepted(answer: unknown): Promise<unknown> {
  const settled = await answer
  const refusal = failureSentence(settled)
  if (refusal !== null) throw new Error(refusal)
  return settled
}

/** By control id: the view's answer to what the user did there first since it was last taken. A second press may be refused. */
const toUser = new Map<string, unknown>()

/** Takes the view's answer to what the user did with a control since this was last called. */
export function takeAnswerToUser(id: string): unknown {
  const answer = toUser.get(id)
  toUser.delete(id)
  return answer
}

/**
 * Waits for the view's answer to something that the user did. The view itself shows what has failed, so an error only
 * goes to the log.
 */
export function logFailure(id: string | undefined, answer: unknown): void {
  if (id && !toUser.has(id)) toUser.set(id, answer)
  Promise.resolve(answer).catch(error => console.error(`[uiControl] '${id}' failed: ${messageOf(error)}`))
}

/** The text that a driver's input stands for in a field or a drop-down. */
export const inputAsText = (input: unknown) => (input === undefined || input === null ? '' : String(input))

/**
 * Wraps a view's change handler for an element that the chief drives by events. An event can bring back neither an
 * answer nor an error, so `drive` picks both up.
 */
export function useChangeHandler<Event>(id: string, onChange: Handler<Event> | undefined) {
  const driven = useRef<{ answer?: unknown } | null>(null)
  return {
    change(event: Event) {
      if (!onChange) return
      if (driven.current) driven.current.answer = (async () => onChange(event))()
      else logFailure(id, onChange(event))
    },
    async drive(act: () => void): Promise<unknown> {
      const call: { answer?: unknown } = {}
      driven.current = call
      try {
        asDriver(act)
      } finally {
        driven.current = null
      }
      return requireAccepted(call.answer)
    },
  }
}
