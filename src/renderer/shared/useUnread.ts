import { type RefObject, useLayoutEffect, useState } from 'react'

/** Whoever presses sooner meant something else, which has lain there before. */
const UNREAD_MS = 500
/** Whoever has just typed a letter or a digit believes that the keys still go where they were writing. */
const WRITING_MS = 2000

/**
 * Whether a question that has opened by itself is still too new to be answered. It counts from its first picture on.
 * Until nobody writes any more, no key answers it: a new window takes the keys of other applications, too. The focus
 * goes back to `text` then, if there is one to scroll.
 */
export function useUnread(isOpen = true, text?: RefObject<HTMLElement | null>): boolean {
  const [isUnread, setUnread] = useState(true)
  useLayoutEffect(() => {
    setUnread(true)
    if (!isOpen) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let keysFrom = Number.POSITIVE_INFINITY
    const picture = requestAnimationFrame(() => {
      timer = setTimeout(setUnread, UNREAD_MS, false)
      keysFrom = performance.now() + WRITING_MS
    })

    const holdKey = (event: KeyboardEvent) => {
      const { key, target } = event
      const isWriting = /^\S$/u.test(key)
      const now = performance.now()
      if (!isWriting && now >= keysFrom) return
      // Who goes on with Tab would end one button short of the one that they mean.
      const pause = isWriting ? WRITING_MS : key === 'Tab' ? 2 * UNREAD_MS : UNREAD_MS
      keysFrom = Math.max(keysFrom, now + pause)
      const control = (target as Element).closest<HTMLElement>('button, [type=checkbox]')
      // All others may scroll its text.
      if (!control && key !== 'Tab' && key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      control?.blur()
      text?.current?.focus()
    }
    document.addEventListener('keydown', holdKey, true)
    return () => {
      cancelAnimationFrame(picture)
      clearTimeout(timer)
      document.removeEventListener('keydown', holdKey, true)
    }
  }, [isOpen, text])
  return isUnread
}
