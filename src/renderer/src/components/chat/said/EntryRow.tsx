import { memo } from 'react'
import type { Entry } from '../talk/entry.ts'
import { EventRow } from './EventRow.tsx'
import styles from './Said.module.css'
import { SaidRow } from './SaidRow.tsx'

interface EntryRowProps {
  entry: Entry
  /** When the entry above it came, if there is one. */
  before: string | undefined
  conversation: string
}

/** One entry, under its date when a new day begins with it. */
export const EntryRow = memo(function EntryRow({ entry, before, conversation }: EntryRowProps) {
  const date = new Date(entry.at)
  const isNewDay = date.toDateString() !== new Date(before ?? Date.now()).toDateString()
  return (
    <>
      {isNewDay && <li className={`caption ${styles.day}`}>{day.format(date)}</li>}
      {entry.by === null ? <EventRow event={entry} /> : <SaidRow said={entry} conversation={conversation} />}
    </>
  )
})

const day = new Intl.DateTimeFormat(undefined, { weekday: 'long', day: 'numeric', month: 'long' })
