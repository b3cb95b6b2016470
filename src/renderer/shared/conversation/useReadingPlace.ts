import {
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type WheelEvent,
} from 'react'

/** A reader who is so near to the end follows what is being written. */
const AT_END = 24
/** Earlier messages are fetched before the reader gets to the first one. */
const AHEAD = 1200

/** How much of the text above a new message stays in sight with it. */
const ABOVE = 60

const UPWARDS = ['ArrowUp', 'PageUp', 'Home']

interface Place {
  readonly top: number
  /** The height of the whole text, and that of the part in sight. */
  readonly height: number
  readonly room: number
}

interface Options {
  /** The id of the first entry that is there. */
  readonly first: string | undefined
  /** How far a reader may scroll up, in pixels, and still follow what is being written. */
  readonly slack?: number
  onNearStart?(): void
  onEnd?(): void
}

/**
 * Keeps the reader where they read. Who is at the end stays there while a reply grows; who has scrolled up isn't
 * moved, whatever comes below or is put above.
 */
export function useReadingPlace(
  scroller: RefObject<HTMLElement | null>,
  { first, slack = 0, onNearStart, onEnd }: Options,
) {
  const atEnd = useRef(true)
  const [isAway, setAway] = useState(false)
  const place = useRef<Place>({ top: 0, height: 0, room: 0 })

  const stay = (isAtEnd: boolean) => {
    if (isAtEnd && !atEnd.current) onEnd?.()
    atEnd.current = isAtEnd
    setAway(!isAtEnd)
  }

  const goToEnd = () => {
    const element = scroller.current
    if (!element) return
    stay(true)
    element.scrollTop = element.scrollHeight
  }

  const handleScroll = () => {
    const element = scroller.current
    if (!element || element.clientHeight === 0) return
    const before = place.current
    const now = placeIn(element)
    place.current = now
    const distance = now.height - now.room - now.top
    const isUpwards = now.top < before.top
    // Text and windows that change their size move the place as well, and then nobody has scrolled.
    const isSameSize = now.height === before.height && now.room === before.room
    if (distance < (isUpwards ? 1 : AT_END) || distance <= slack) stay(true)
    else if (isUpwards && isSameSize) stay(false)
    if (now.top < AHEAD) onNearStart?.()
  }

  /** Wheel and keys say it before the place changes, however fast a reply grows meanwhile. */
  const handleWheel = ({ deltaY }: WheelEvent) => {
    if (deltaY < 0 && canScroll(scroller.current)) stay(false)
  }
  const handleKey = ({ key }: KeyboardEvent) => {
    if (UPWARDS.includes(key) && canScroll(scroller.current)) stay(false)
  }

  useEffect(() => {
    const element = scroller.current
    if (!element) return
    const follow = () => {
      if (atEnd.current) element.scrollTop = element.scrollHeight
      place.current = placeIn(element)
      for (const unread of element.querySelectorAll<HTMLElement>('[data-unread]'))
        showBeginning(element, unread)
    }
    const observer = new ResizeObserver(follow)
    observer.observe(element)
    for (const child of element.children) observer.observe(child)
    return () => observer.disconnect()
  }, [scroller])

  // The browser keeps the place by itself, except for a reader at the very top.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another first entry means that some were put above
  useLayoutEffect(() => {
    const element = scroller.current
    if (element && !atEnd.current && element.scrollTop === 0) {
      element.scrollTop = element.scrollHeight - place.current.height
    }
  }, [first, scroller])

  return { isAway, goToEnd, handlers: { onScroll: handleScroll, onWheel: handleWheel, onKeyDown: handleKey } }
}

/**
 * A message that has come as a whole is read from its beginning. If it is longer than the window, that has to be
 * scrolled back into sight. One with others below it was read before the conversation was opened again.
 */
function showBeginning(scroller: HTMLElement, unread: HTMLElement): void {
  delete unread.dataset.unread
  if (unread.closest('li')?.nextElementSibling) return
  const hidden = scroller.getBoundingClientRect().top - unread.getBoundingClientRect().top
  if (hidden > 0) scroller.scrollTop -= hidden + ABOVE
}

const placeIn = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement): Place => ({
  top: scrollTop,
  height: scrollHeight,
  room: clientHeight,
})

const canScroll = (element: HTMLElement | null) => element !== null && element.scrollTop > 0
