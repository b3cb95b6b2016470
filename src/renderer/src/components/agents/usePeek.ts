import { useCallback, useEffect, useState } from 'react'

/** Which agent's card is open beside the folded list. Escape closes it, and so does a press elsewhere. */
export function usePeek() {
  const [peeked, peek] = useState<string | null>(null)
  useEffect(() => {
    if (peeked === null) return
    const close = (event: Event) => {
      const elsewhere = !(event.target as Element).closest('[data-peeked]')
      if (event instanceof KeyboardEvent ? event.key === 'Escape' : elsewhere) peek(null)
    }
    document.addEventListener('pointerdown', close)
    document.addEventListener('keydown', close)
    return () => {
      document.removeEventListener('pointerdown', close)
      document.removeEventListener('keydown', close)
    }
  }, [peeked])
  /** Closes only the card of this agent. Another agent's card may already be open when the focus leaves this one. */
  const leave = useCallback((id: string) => peek(now => (now === id ? null : now)), [])
  return { peeked, peek, leave }
}
