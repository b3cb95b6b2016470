import { useEffect } from 'react'
import type { MeetingDone } from '../../../../../contract/index.ts'
import type { MeetingEnding } from '../../../../shared/conversation/entry.ts'
import { useLatest } from '../../../../shared/index.ts'
import { followJoins } from '../../meeting/JoinCards.tsx'
import { add, changeSaid, conversations } from './conversations.ts'

/** Tells of meetings in the conversation that is shown then, or when there is one: what the day brings, and how one has ended. */
export function useMeetingNews(shown: string | null): void {
  const latest = useLatest(shown)
  const isThere = shown !== null
  useEffect(() => {
    if (!isThere) return
    const tell = (end: MeetingDone) => {
      if (latest.current) tellIn(latest.current, end)
    }
    window.tavik.meeting.onDone(tell)
    void window.tavik.meeting
      .unshown()
      .then(ends => ends.filter(({ meetingId }) => !told.has(meetingId)).forEach(tell))
    window.tavik.meeting.onBrief(({ text: brief }) => {
      const at = new Date().toISOString()
      if (latest.current) add(latest.current, { id: `brief-${at}`, at, by: 'chief', text: '', brief })
    })
    followJoins()
    window.tavik.meeting.chatReady()
  }, [isThere, latest])
}

/** The conversations in which the ends of meetings stand, by the meetings' ids. */
const told = new Map<string, string>()

/** Minutes that are written later take the place of why there were none. */
function tellIn(conversation: string, end: MeetingDone): void {
  const { meetingId, status, title } = end
  const isSettled = status !== 'done' || end.actionItems.length === 0
  const id = `meeting-${meetingId}`
  conversations.change(told.get(meetingId) ?? '', last => ({
    ...last,
    entries: last.entries.filter(entry => entry.id !== id),
  }))
  told.set(meetingId, conversation)
  const text = status === 'done' ? end.summaryLine : `Meeting "${title}" has no minutes.`
  add(conversation, { id, at: new Date().toISOString(), by: 'chief', text, meeting: { end, isSettled } })
  if (isSettled) window.tavik.meeting.shown(meetingId)
}

/** The user has chosen what of the meeting becomes work. Until then, every page asks again. */
export function settleMeeting(conversation: string, { end }: MeetingEnding, outcome?: string): void {
  const id = `meeting-${end.meetingId}`
  window.tavik.meeting.shown(end.meetingId)
  changeSaid(conversation, id, { meeting: { end, isSettled: true } })
  if (!outcome) return
  add(conversation, {
    id: `${id}-settled`,
    at: new Date().toISOString(),
    by: null,
    state: 'done',
    text: outcome,
  })
}
