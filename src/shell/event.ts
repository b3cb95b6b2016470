import type { EventEmitter } from 'node:events'

export interface PreventableEvent {
  preventDefault(): void
  readonly defaultPrevented: boolean
}

export function createEvent<Details extends object>(details?: Details): PreventableEvent & Details {
  let defaultPrevented = false
  const event = {
    ...details,
    preventDefault() {
      defaultPrevented = true
    },
  }
  return Object.defineProperty(event, 'defaultPrevented', {
    get: () => defaultPrevented,
  }) as PreventableEvent & Details
}

/** Tells listeners about something that is going to happen. False if one of them prevents it. */
export function allows(emitter: EventEmitter, name: string, ...args: unknown[]): boolean {
  const event = createEvent()
  emitter.emit(name, event, ...args)
  return !event.defaultPrevented
}
