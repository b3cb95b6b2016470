import { type RefObject, useCallback, useLayoutEffect, useMemo, useState } from 'react'

/** How many pixels above and below the window rows are drawn, too, for quick scrolling and for the Tab key. */
const SPARE = 600

interface Drawn {
  readonly first: number
  readonly end: number
}

/**
 * Finds out which rows of a long list are in sight, or a number of rows from its top, and how much room the others
 * take.
 */
export function useDrawnRows(
  list: RefObject<HTMLElement | null>,
  heights: readonly number[],
  fromTop: number | null,
) {
  const tops = useMemo(() => {
    let top = 0
    return [0, ...heights.map(height => (top += height))]
  }, [heights])
  const [seen, setDrawn] = useState<Drawn>({ first: 0, end: 0 })
  const { first, end } = fromTop === null ? seen : { first: 0, end: fromTop }

  const measure = useCallback(() => {
    const element = list.current
    if (!element) return
    const { scrollTop, clientHeight } = element
    const next = {
      first: Math.max(0, rowAt(tops, scrollTop - SPARE)),
      end: Math.min(tops.length - 1, rowAt(tops, scrollTop + clientHeight + SPARE) + 1),
    }
    setDrawn(last => (last.first === next.first && last.end === next.end ? last : next))
  }, [list, tops])

  useLayoutEffect(() => {
    measure()
    const element = list.current
    if (!element) return
    element.addEventListener('scroll', measure, { passive: true })
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => {
      element.removeEventListener('scroll', measure)
      observer.disconnect()
    }
  }, [list, measure])

  const last = Math.min(end, heights.length)
  const total = tops.at(-1) ?? 0
  return {
    first,
    end: last,
    above: tops[first] ?? total,
    below: total - (tops[last] ?? total),
    /** Scrolls a row into the middle of the window. */
    reveal(index: number) {
      const element = list.current
      if (element) element.scrollTop = (tops[index] ?? 0) - element.clientHeight / 2
    },
  }
}

/** The last row that begins at this height or above it. */
function rowAt(tops: readonly number[], height: number): number {
  let [low, high] = [0, tops.length - 1]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if ((tops[middle] ?? 0) <= height) low = middle
    else high = middle - 1
  }
  return low
}
