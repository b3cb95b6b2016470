/*
 * Draws one note of the list as a button with its title, time, agent and project. Its control id
 * is built from the note's id, and MemoryView relies on that form to focus or find a row.
 */
import { memo } from 'react'
import type { NoteSummary } from '../../../../../contract/index.ts'
import { RegClickable } from '../../../../shared/index.ts'
import { useToday } from '../../../lib/today.ts'
import { shortTitle, when } from '../../../lib/wording.ts'
import rows from '../rows.module.css'

interface NoteRowProps {
  note: NoteSummary
  /** The name of the project to which the note belongs. */
  project: string | undefined
  isOpen: boolean
  onOpen(note: NoteSummary): unknown
}

export const NoteRow = memo(function NoteRow({ note, project, isOpen, onOpen }: NoteRowProps) {
  // While its props stay the same, memo skips the row, and a time without a date would still stand
  // there after midnight. This hook has the row drawn anew when the day changes.
  useToday()
  return (
    <RegClickable
      as="button"
      regId={`app.selected.${note.id}`}
      surface="memory"
      selected={isOpen}
      className={rows.row}
      onClick={() => onOpen(note)}
    >
      <span className={rows.name} dir="auto" data-tvk-work-of={note.agentId}>
        {shortTitle(note.title)}
      </span>
      <span className={rows.word}>{when(note.createdAt)}</span>
      <span className={rows.line}>
        <bdi className={rows.who}>{note.agentName}</bdi>
        {project && ' · '}
        <bdi className={rows.rest}>{project}</bdi>
      </span>
    </RegClickable>
  )
})
