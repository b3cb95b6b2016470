import { CONSENT_WAIT_MS } from '../../../contract/providers.ts'
import { onReport } from '../../frame/messages/index.ts'

type Answer = (approved: boolean) => void

const waiting = new Set<Answer>()
let listening = false

/**
 * The user's answer to a consent question; silence is a no. An answer names no question, so it settles all that are
 * open. Fails with the signal's reason once that is aborted.
 */
export function waitForConsent(signal?: AbortSignal): Promise<boolean> {
  listen()
  return new Promise((resolve, reject) => {
    const end = () => {
      clearTimeout(timer)
      waiting.delete(answer)
      signal?.removeEventListener('abort', abort)
    }
    const answer: Answer = approved => {
      end()
      resolve(approved)
    }
    const abort = () => {
      end()
      reject(signal?.reason)
    }
    const timer = setTimeout(answer, CONSENT_WAIT_MS, false)
    waiting.add(answer)
    signal?.addEventListener('abort', abort)
    if (signal?.aborted) abort()
  })
}

function listen(): void {
  if (listening) return
  listening = true
  onReport('provider:consentResponse', response => {
    for (const answer of [...waiting]) answer(response?.approved === true)
  })
}
