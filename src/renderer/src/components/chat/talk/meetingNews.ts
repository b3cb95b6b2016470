import { useEffect } from 'react'
import type { MeetingEnding } from '../../../../shared/conversation/entry.ts'
import { useLatest } from '../../../../shared/index.ts'
import { followJoins } from '../../meeting/JoinCards.tsx'
import { addEntry, changeSaid, conversations } from './conversations.ts'

/** Tells in the conversation that is shown then what the day brings, and of meetings that are due. */
export function useMeetingNews(shown: string | null): void {
  const latest = useLatest(shown)
  const isThere = shown !== null
  useEffect(() => {
    if (!isThere || !latest.current) return
    window.tavik.meeting.onBrief(({ text: brief }) => {
      const at = new Date().toISOString()
      if (latest.current) addEntry(latest.current, { id: `brief-${at}`, at, by: 'chief', text: '', brief })
    })
    followJoins()
    window.tavik.meeting.chatReady(latest.current)
  }, [isThere, latest])
}

/** Removes what was told of a meeting, since there is news of it. */
export function forgetEnd(meetingId: string): void {
  for (const id of conversations.ids()) {
    conversations.change(id, last => ({
      ...last,
      entries: last.entries.filter(
        entry => entry.by !== 'chief' || entry.meeting?.end.meetingId !== meetingId,
      ),
    }))
  }
}

/** The user has chosen what of the meeting becomes work. */
export function noteMeetingSettled(
  conversation: string,
  entryId: string,
  { end }: MeetingEnding,
  outcome?: string,
): void {
  window.tavik.meeting.settled(end.meetingId)
  changeSaid(conversation, entryId, { meeting: { end, isSettled: true } })
  if (!outcome) return
  addEntry(conversation, {
    id: `${entryId}-settled`,
    at: new Date().toISOString(),
    by: null,
    state: 'done',
    text: outcome,
  })
}
