import { type RefObject, useEffect } from 'react'
import { isLeftToUser } from '../../../shared/conversation/entry.ts'
import { conversations } from './talk/conversations.ts'

/** The chief takes the focus to what it presses. When the reply ends, who was writing can go on. */
export function useFocusBack(field: RefObject<HTMLElement | null>, id: string, isLive: boolean): void {
  useEffect(() => {
    if (!isLive) return
    let isTaken = false
    const follow = (event: FocusEvent & { sourceCapabilities?: unknown }) => {
      const isByUser = Boolean(event.sourceCapabilities)
      isTaken = !isByUser && (isTaken || event.relatedTarget === field.current)
    }
    document.addEventListener('focusin', follow)
    return () => {
      document.removeEventListener('focusin', follow)
      const last = conversations.get(id)?.entries.at(-1)
      if (isTaken && !(last && isLeftToUser(last))) field.current?.focus({ preventScroll: true })
    }
  }, [field, id, isLive])
}
