import { useState } from 'react'
import { meeting } from './meeting.ts'

/** Whether the meeting is being read along. That opens by itself with each recording and each question to Kaelo, and ends with its minutes. */
export function useReadingAlong() {
  const { meetingId, phase } = meeting.useValue()
  const isAsked = phase === 'awaitingQuestion'
  const [wasAsked, setAsked] = useState(false)
  const [seen, setSeen] = useState<string | null>(null)
  const [isWanted, setWanted] = useState(false)
  if (seen !== meetingId) {
    setSeen(meetingId)
    setWanted(true)
  }
  if (wasAsked !== isAsked) {
    setAsked(isAsked)
    if (isAsked) setWanted(true)
  }
  return {
    isThere: meetingId !== null,
    isOpen: meetingId !== null && isWanted,
    open: () => setWanted(true),
    close: () => setWanted(false),
  }
}
