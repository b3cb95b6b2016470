import { useEffect, useState } from 'react'
import { useRequest } from '../../../../shared/index.ts'
import { displayTitle } from '../../conversations/displayTitle.ts'
import { conversations } from '../talk/conversations.ts'

/** What the stored conversations are called, by their ids. Read again as soon as the active one is stored, too. */
export function useTitles(active: string | null) {
  const sessions = useRequest(() => window.tavik.chief.listSessions())
  const { entries = [], turns = [] } = conversations.useRecord(active) ?? {}
  const titles = new Map(sessions.value?.map(session => [session.id, displayTitle(session)]))

  const { again } = sessions
  // Its name comes from the user's first words, before which there may be others.
  const stand = `${active} ${entries.some(({ by }) => by === 'user')}`
  const [known, setKnown] = useState('')
  const isNew = entries.length > 0 && turns.length === 0 && stand !== known
  useEffect(() => {
    if (!isNew) return
    setKnown(stand)
    void again()
  }, [isNew, stand, again])

  return { titles, again }
}
