import { useEffect } from 'react'
import { useRequest } from '../../../../shared/index.ts'
import { displayTitle } from '../../conversations/displayTitle.ts'
import { conversations } from '../talk/conversations.ts'

/** What the stored conversations are called, by their ids. Read again as soon as the active one is stored, too. */
export function useTitles(active: string | null) {
  const sessions = useRequest(() => window.tavik.chief.listSessions())
  const { entries = [], turns = [] } = conversations.useRecord(active) ?? {}
  const titles = new Map(sessions.value?.map(session => [session.id, displayTitle(session)]))

  const { again } = sessions
  const isNew = active !== null && !titles.has(active) && entries.length > 0 && turns.length === 0
  useEffect(() => {
    if (isNew) void again()
  }, [isNew, again])

  return { titles, again }
}
