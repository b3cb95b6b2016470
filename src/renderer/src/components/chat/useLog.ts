import { type MouseEvent, useEffect, useState } from 'react'
import { isOpenAfterPress } from '../../../shared/index.ts'

/** Whether the list of conversations lies over the chat. */
export function useLog() {
  const [openedBy, setOpenedBy] = useState<'user' | 'chief' | null>(null)

  // The chief's answer would come behind a list that it has opened only to read or rename something there.
  useEffect(
    () =>
      window.tavik.chief.onActivity(({ id, state }) => {
        if (state === 'done' && id !== 'chief.conversations') {
          setOpenedBy(opener => (opener === 'chief' ? null : opener))
        }
      }),
    [],
  )

  return {
    isOpen: openedBy !== null,
    /** Who is writing in the chat goes on under a list that the chief has opened. */
    isUsers: openedBy === 'user',
    close: () => setOpenedBy(null),
    toggle(event: MouseEvent) {
      const isOpen = isOpenAfterPress(openedBy !== null, event)
      setOpenedBy(isOpen ? (openedBy ?? (event.nativeEvent ? 'user' : 'chief')) : null)
    },
  }
}
