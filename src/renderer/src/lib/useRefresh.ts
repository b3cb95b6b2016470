import { useEffect } from 'react'
import { useLatest } from '../../shared/index.ts'

/** Repeats a request at regular times while the window can be seen. For records whose changes nobody reports. */
export function useRefresh(again: () => unknown, seconds: number): void {
  const latest = useLatest(again)
  useEffect(() => {
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible') latest.current()
    }, seconds * 1000)
    return () => clearInterval(timer)
  }, [latest, seconds])
}
