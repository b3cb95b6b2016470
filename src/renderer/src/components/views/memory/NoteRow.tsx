import { memo } from 'react'
import type { NoteSummary } from '../../../../../contract/index.ts'
import { RegClickable } from '../../../../shared/index.ts'
import { shortTitle, when } from '../../../lib/wording.ts'
import rows from '../rows.module.css'

/** A file's name without its folder, which is only an id. */
const fileName = (id: string) => id.slice(id.lastIndexOf('/') + 1)

interface NoteRowProps {
  note: NoteSummary
  onOpen(note: NoteSummary): unknown
}

export const NoteRow = memo(function NoteRow({ note, onOpen }: NoteRowProps) {
  return (
    <RegClickable
      as="button"
      type="button"
      regId={`app.selected.${note.id}`}
      surface="memory"
      className={rows.row}
      onClick={() => onOpen(note)}
    >
      <span className={rows.name} dir="auto" data-tvk-work-of={note.agentId}>
        {shortTitle(note.title)}
      </span>
      <span className={rows.word}>{when(note.createdAt)}</span>
      <span className={rows.line}>
        <bdi className={rows.who}>{note.agentName}</bdi> ·{' '}
        <span className={rows.id} data-tvk-work-of={note.agentId}>
          {fileName(note.id)}
        </span>
      </span>
    </RegClickable>
  )
})
