/*
 * Sends a fake vendor's replies over Node's HTTP responses, as one JSON body or as a stream. For a
 * stream, the wire format turns the reply into messages; these are paced by `rate`, split by
 * `cut`, and held back while the response's buffer is full.
 */
import type { ServerResponse } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Reply, Wire } from './reply.ts'

/** Streams a reply until it is complete, until it ends as `ending` says, or until the client disconnects. */
export async function sendStream(response: ServerResponse, wire: Wire, reply: Reply, model: string) {
  const { ending, rate, cut } = reply
  if (ending === 'silence' && !reply.text) return
  await reply.until
  const [before, text, after] = wire.stream(reply, model)
  response.writeHead(200, { 'content-type': wire.type, 'cache-control': 'no-cache' })
  const begin = performance.now()
  for (const [index, chunk] of [...before, ...text, ...(ending ? [] : after)].entries()) {
    // Due times count from the beginning, so delays don't add up: at a rate of 20, the message
    // with index 3 is due after 150 ms, however late the others were.
    const early = rate ? begin + (index * 1000) / rate - performance.now() : 0
    if (early > 1) await sleep(early)
    for (const piece of pieces(Buffer.from(chunk), cut)) {
      if (response.destroyed) return
      if (!response.write(piece)) await drained(response)
    }
  }
  if (ending === 'silence') return
  if (ending !== 'break') return void response.end()
  // If the connection broke at once, the client would drop what it hasn't read yet.
  await sleep(20)
  response.destroy()
}

/**
 * A client that leaves brings 'close' instead of 'drain', and without it the loop would wait
 * forever.
 */
function drained(response: ServerResponse): Promise<void> {
  return new Promise(resolve => {
    const go = () => {
      response.off('drain', go).off('close', go)
      resolve()
    }
    response.on('drain', go).on('close', go)
  })
}

function* pieces(bytes: Buffer, size = bytes.length): Generator<Buffer> {
  for (let from = 0; from < bytes.length; from += size) yield bytes.subarray(from, from + size)
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}
