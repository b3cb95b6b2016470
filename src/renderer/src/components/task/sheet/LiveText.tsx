import { type ReactNode, useEffect, useRef, useState } from 'react'

/** A text that scrolls by itself. While it is being written its end stays in sight, unless the user scrolls up. */
export function LiveText({ isStreaming, children }: { isStreaming: boolean; children: ReactNode }) {
  const text = useRef<HTMLDivElement>(null)
  // This stays true when the stream has ended, since the last letters are drawn after that.
  const [hasGrown, setHasGrown] = useState(isStreaming)
  if (isStreaming && !hasGrown) setHasGrown(true)
  useEffect(() => {
    const area = text.current?.closest('section')?.parentElement
    if (hasGrown && text.current && area) return followEnd(text.current, area)
  }, [hasGrown])
  return <div ref={text}>{children}</div>
}

/** The distance between the end of the text and the lower edge. */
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
