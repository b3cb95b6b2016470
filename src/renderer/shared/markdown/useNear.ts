import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'

/** How far from being seen, in pixels. */
const NEAR = '1000px'

/** Whether an element has ever been in sight, or almost. What costs time to draw can wait for that. */
export function useNear<T extends Element>(
  fromTheStart: boolean,
): { readonly ref: RefObject<T | null>; readonly isNear: boolean; draw(): void } {
  const ref = useRef<T>(null)
  const [isNear, setNear] = useState(fromTheStart)
  useEffect(() => {
    if (isNear || !ref.current) return
    const observer = new IntersectionObserver(
      entries => {
        if (entries.some(entry => entry.isIntersecting)) setNear(true)
      },
      { rootMargin: NEAR, scrollMargin: NEAR },
    )
    observer.observe(ref.current)
    return () => observer.disconnect()
  }, [isNear])
  return { ref, isNear, draw: useCallback(() => setNear(true), []) }
}
