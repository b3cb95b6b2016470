import { useEffect, useState } from 'react'

/** Whoever presses sooner meant something else, which has lain there before. */
export const UNREAD_MS = 500

/** Whether a question that has opened by itself is still too new to be answered. It counts from its first picture on. */
export function useUnread(isOpen = true): boolean {
  const [isUnread, setUnread] = useState(true)
  useEffect(() => {
    setUnread(true)
    if (!isOpen) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const picture = requestAnimationFrame(() => {
      timer = setTimeout(setUnread, UNREAD_MS, false)
    })
    return () => {
      cancelAnimationFrame(picture)
      clearTimeout(timer)
    }
  }, [isOpen])
  return isUnread
}
