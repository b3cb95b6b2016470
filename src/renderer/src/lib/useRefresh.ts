import { useEffect } from 'react'
import { useLatest } from '../../shared/index.ts'

/** Reads again every so many seconds, while the window is seen. For records that nobody reports changes of. */
export function useRefresh(again: () => unknown, seconds: number): void {
  const latest = useLatest(again)
  useEffect(() => {
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible') latest.current()
    }, seconds * 1000)
    return () => clearInterval(timer)
  }, [latest, seconds])
}
