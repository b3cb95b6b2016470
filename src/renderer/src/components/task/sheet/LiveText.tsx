import { type ReactNode, useEffect, useRef, useState } from 'react'

/** A text in the sheet's own scroll area. While it grows its end stays in sight, until the user scrolls up to read. */
export function LiveText({ isStreaming, children }: { isStreaming: boolean; children: ReactNode }) {
  const text = useRef<HTMLDivElement>(null)
  // The last letters are drawn when the stream has ended already.
  const [hasGrown, setHasGrown] = useState(isStreaming)
  if (isStreaming && !hasGrown) setHasGrown(true)
  useEffect(() => {
    const area = text.current?.closest('section')?.parentElement
    if (hasGrown && text.current && area) return followEnd(text.current, area)
  }, [hasGrown])
  return <div ref={text}>{children}</div>
}

/** Between the end of the text and the lower edge. */
const GAP = 20

function followEnd(text: HTMLElement, area: HTMLElement): () => void {
  const hidden = () => text.getBoundingClientRect().bottom + GAP - area.getBoundingClientRect().bottom
  let follows = true
  let top = area.scrollTop
  const look = () => {
    if (hidden() < 1) follows = true
    else if (area.scrollTop < top) follows = false
    top = area.scrollTop
  }
  const observer = new ResizeObserver(() => {
    if (follows) area.scrollTop += Math.max(0, hidden())
  })
  observer.observe(text)
  area.addEventListener('scroll', look)
  return () => {
    observer.disconnect()
    area.removeEventListener('scroll', look)
  }
}
