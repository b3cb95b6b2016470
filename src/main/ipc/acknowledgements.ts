import { onReport } from '../messages/index.ts'

/** Waiters for the confirmation of a push, by the nonce that the push carried. */
export const pendingAcks = new Map<string, (received: true) => void>()

let ackHandlerRegistered = false

export function registerRendererAckHandler(): void {
  if (ackHandlerRegistered) return
  ackHandlerRegistered = true
  onReport('renderer:ack', nonce => {
    const resolve = pendingAcks.get(nonce)
    pendingAcks.delete(nonce)
    resolve?.(true)
  })
}
