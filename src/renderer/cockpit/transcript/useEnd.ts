import { type RefObject, useEffect, useRef } from 'react'

const DEFAULT_PIN_THRESHOLD_PX = 48

/** Keeps a reader who is at the end there, whatever comes; who has scrolled up isn't moved. Answers what hears of scrolling. */
export function useEnd(scroller: RefObject<HTMLElement | null>): () => void {
  const isPinned = useRef(true)
  const top = useRef(0)

  useEffect(() => {
    const element = scroller.current
    if (!element) return
    const observer = new ResizeObserver(() => {
      if (isPinned.current) element.scrollTop = element.scrollHeight
    })
    observer.observe(element)
    for (const child of element.children) observer.observe(child)
    return () => observer.disconnect()
  }, [scroller])

  return () => {
    const element = scroller.current
    if (!element) return
    const { scrollTop, scrollHeight, clientHeight } = element
    const isNear = scrollHeight - scrollTop - clientHeight <= DEFAULT_PIN_THRESHOLD_PX
    // What has come since the last frame also lies below, and nobody has scrolled.
    if (isNear || scrollTop < top.current) isPinned.current = isNear
    top.current = scrollTop
  }
}
