import type { Table } from './members.ts'

declare function reportError(error: unknown): void

/** The three ways through which an installed bridge reaches the main process. */
export interface Ports {
  invoke(channel: string, args: unknown[]): Promise<unknown>
  send(channel: string, args: unknown[]): void
  listen(channel: string, listener: (...values: unknown[]) => void): void
}

/**
 * Builds a bridge object inside the page. The page gets this function as source text, so it contains everything that it
 * uses. It has to run there: a function of the page becomes another one when it is passed on, so only here can a
 * callback be recognised when it is to be removed.
 */
export function installBridge(name: string, platform: string, table: Table, ports: Ports): void {
  type Callback = (...values: unknown[]) => void
  /**
   * How a callback is removed: by the function that belongs to the one that has added it. Without such a function, it
   * stays.
   */
  type Twin = 'removal' | 'off'
  type Listener = { readonly callback: Callback; readonly run: Callback; readonly twin?: Twin }
  const listeners = new Map<string, Listener[]>()

  function add(channel: string, callback: Callback, run: Callback, twin?: Twin): Listener {
    if (typeof callback !== 'function') throw new TypeError(`A listener for '${channel}' must be a function.`)
    const listener = { callback, run, twin }
    const present = listeners.get(channel)
    if (present) {
      present.push(listener)
    } else {
      listeners.set(channel, [listener])
      ports.listen(channel, (...values) => deliver(channel, values))
    }
    return listener
  }

  /** Calls the listeners of a channel. If one throws, the others are still called. */
  function deliver(channel: string, values: unknown[]): void {
    for (const listener of [...(listeners.get(channel) ?? [])]) {
      try {
        listener.run(...values)
      } catch (error) {
        reportError(error)
      }
    }
  }

  /** Removes the newest listener that fits, if there is one. */
  function drop(channel: string, fits: (listener: Listener) => boolean): void {
    const present = listeners.get(channel) ?? []
    const index = present.findLastIndex(fits)
    if (index >= 0) present.splice(index, 1)
  }

  const dropAddedBy = (twin: Twin, channel: string, callback: Callback) =>
    drop(channel, each => each.callback === callback && each.twin === twin)

  /** An error with the message of the handler alone. Electron puts some text before it that users shouldn't see. */
  function sentence(error: unknown): Error {
    const text = String((error as Partial<Error> | undefined)?.message ?? error)
    const own = text.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '')
    const missing = /^No handler registered for '(.*)'$/.exec(own)
    return new Error(missing ? `This is not available yet (${missing[1]}).` : own)
  }

  const gathered = (pack: readonly string[] | 'record' | undefined, args: unknown[]): unknown[] => {
    if (!pack) return args
    if (pack === 'record') return [args[0] ?? {}]
    return [Object.fromEntries(pack.map((field, index) => [field, args[index]]))]
  }

  function build(entry: Table[string]): unknown {
    if (typeof entry.kind !== 'string') return buildAll(entry as Table)
    const member = entry as Exclude<Table[string], Table>
    const { channel } = member
    const payloadOnly =
      (callback: Callback): Callback =>
      (...values) =>
        callback(...values.slice(0, 1))
    switch (member.kind) {
      case 'request':
        return async (...args: unknown[]) => {
          try {
            return await ports.invoke(channel, gathered(member.pack, args))
          } catch (error) {
            throw sentence(error)
          }
        }
      case 'report':
        return (...args: unknown[]) => ports.send(channel, gathered(member.pack, args))
      case 'subscription':
        return (callback: Callback) => {
          const listener = add(channel, callback, payloadOnly(callback))
          return () => drop(channel, each => each === listener)
        }
      case 'acknowledged':
        return (callback: Callback) => {
          const listener = add(channel, callback, payload => {
            callback(payload)
            const nonce = (payload as { ackNonce?: unknown } | null | undefined)?.ackNonce
            if (nonce) ports.send('renderer:ack', [nonce])
          })
          return () => drop(channel, each => each === listener)
        }
      case 'latest':
        return (callback: Callback) => {
          listeners.get(channel)?.splice(0)
          if (member.note) console.log(member.note)
          add(channel, callback, payloadOnly(callback))
        }
      case 'standing':
        return (callback: Callback) => void add(channel, callback, payloadOnly(callback), 'removal')
      case 'removal':
        return (callback: Callback) => dropAddedBy('removal', channel, callback)
    }
  }

  const buildAll = (entries: Table): object =>
    Object.freeze(Object.fromEntries(Object.entries(entries).map(([key, entry]) => [key, build(entry)])))

  const bridge = Object.freeze({
    platform,
    ...buildAll(table),
    on: (channel: string, callback: Callback) => void add(channel, callback, callback, 'off'),
    off: (channel: string, callback: Callback) => dropAddedBy('off', channel, callback),
  })
  Object.defineProperty(globalThis, name, { value: bridge, enumerable: true })
}
