import { memo } from 'react'
import type { Entry } from '../../../../shared/conversation/entry.ts'
import { Outcome } from '../../../../shared/conversation/Outcome.tsx'
import { useToday } from '../../../lib/today.ts'
import { dayOf, isSameDay } from '../../../lib/wording.ts'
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
  useToday()
  const isNewDay = !isSameDay(entry.at, before ?? Date.now())
  return (
    <>
      {isNewDay && <li className={`caption ${styles.day}`}>{dayOf(entry.at)}</li>}
      {entry.by === null ? (
        <li className={styles.event} data-state={entry.state} title={entry.detail}>
          <Outcome {...entry} />
        </li>
      ) : (
        <SaidRow said={entry} conversation={conversation} />
      )}
    </>
  )
})
