import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { CDPSession } from 'playwright-core'

/**
 * A connection to the browser itself, or to one of its pages. The types of commands and events come from the driver
 * library.
 */
export type Session = Pick<CDPSession, 'send' | 'on'> & { readonly id: string | undefined }

export interface Connection {
  readonly browser: Session
  /** The session with this id. It lasts until the browser reports that it is detached. */
  readonly session: (id: string) => Session
}

interface Message {
  id?: number
  sessionId?: string
  method: string
  params: { sessionId?: string }
  result?: unknown
  error?: { message: string }
}

interface Waiting {
  readonly sessionId: string | undefined
  readonly resolve: (result: unknown) => void
  readonly reject: (error: Error) => void
}

/** Connects to a browser through a pipe. Messages are JSON, each followed by a zero byte. */
export function connect(out: Writable, back: Readable): Connection {
  const emitters = new Map<string | undefined, EventEmitter>()
  const waiting = new Map<number, Waiting>()
  let last = 0

  function session(id?: string): Session {
    const known = emitters.get(id)
    if (known) return known as unknown as Session
    const send = (method: string, params: object = {}) => {
      const answer = new Promise((resolve, reject) => {
        waiting.set(++last, { sessionId: id, resolve, reject })
        out.write(`${JSON.stringify({ id: last, sessionId: id, method, params })}\0`)
      })
      // A page can close at any time. Only somebody who waits for the answer has to know that.
      answer.catch(() => {})
      return answer
    }
    const emitter = Object.assign(new EventEmitter(), { id, send })
    emitters.set(id, emitter)
    return emitter as unknown as Session
  }

  function settle(message: Message, { resolve, reject }: Waiting): void {
    if (message.error) reject(new Error(message.error.message))
    else resolve(message.result)
  }

  function dispatch(message: Message): void {
    if (message.id !== undefined) {
      const request = waiting.get(message.id)
      waiting.delete(message.id)
      if (request) settle(message, request)
      return
    }
    emitters.get(message.sessionId)?.emit(message.method, message.params)
    if (message.method === 'Target.detachedFromTarget') drop(message.params.sessionId)
  }

  /** Rejects the open commands of a page that is gone, since the browser never answers them. */
  function drop(id?: string): void {
    if (id !== undefined) emitters.delete(id)
    for (const [number, request] of waiting) {
      if (id !== undefined && request.sessionId !== id) continue
      waiting.delete(number)
      request.reject(new Error('The page is gone.'))
    }
  }

  let chunks: Buffer[] = []
  back.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...chunks, chunk.subarray(start, end)]).toString()
      chunks = []
      start = end + 1
      try {
        dispatch(JSON.parse(text))
      } catch (error) {
        // An error in the application's own code. It is thrown separately, so that the messages after this one are
        // still handled.
        queueMicrotask(() => {
          throw error
        })
      }
    }
    if (start < chunk.length) chunks.push(chunk.subarray(start))
  })
  back.on('close', () => drop())
  back.on('error', () => drop())
  out.on('error', () => drop())

  return { browser: session(), session }
}
