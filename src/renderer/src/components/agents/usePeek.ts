import { useCallback, useEffect, useState } from 'react'

/** The agent whose card is open beside the folded rail, until Escape or a press elsewhere at the latest. */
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
  /** Only the agent's own card: the focus can leave one agent when another's card is already open. */
  const leave = useCallback((id: string) => peek(now => (now === id ? null : now)), [])
  return { peeked, peek, leave }
}
