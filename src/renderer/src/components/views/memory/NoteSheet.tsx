import { useState } from 'react'
import { RegButton } from '../../../../shared/index.ts'
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { copyText } from '../../../lib/copyText.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'
import { Sheet } from '../../layers/Sheet.tsx'
import { belowTitle, readableNote } from './noteText.ts'
import type { Note } from './useNotes.ts'

export interface OpenNote extends Note {
  readonly file: string
}

interface NoteSheetProps {
  note: OpenNote | null
  onClose(): void
  onDeleted(): unknown
}

export function NoteSheet({ note, onClose, onDeleted }: NoteSheetProps) {
  const [asking, setAsking] = useState(false)
  const { text, superseded } = readableNote(note?.file ?? '')
  const remove = async () => {
    if (!note) return
    const answer = await window.tavik.memoryVault.deleteNote(note.filePath)
    if (!answer.ok) return answer
    onClose()
    await onDeleted()
  }

  return (
    <>
      <Sheet
        open={note !== null}
        label="Note"
        closeId="app.note-close"
        marks={
          <>
            {superseded && (
              <span className="badge" style={{ color: 'var(--amber)' }}>
                Superseded
              </span>
            )}
            {note?.tags.map(tag => (
              <span key={tag} className="badge">
                {tag}
              </span>
            ))}
          </>
        }
        title={note?.title ?? ''}
        about={
          note &&
          `${note.agentName.toUpperCase()} · ${new Date(note.createdAt).toLocaleString()} · ${note.id}`
        }
        error={null}
        onClose={onClose}
        buttons={
          <>
            <RegButton
              regId="app.note-copy"
              surface="memory"
              className="button"
              onClick={() => copyText(text)}
            >
              Copy note
            </RegButton>
            <RegButton
              regId="app.delete"
              surface="memory"
              className="button destructive"
              onClick={() => setAsking(true)}
            >
              Delete
            </RegButton>
          </>
        }
      >
        <Markdown text={belowTitle(text, note?.title ?? '')} />
      </Sheet>
      <Confirmation
        open={asking}
        regId="app.delete"
        title="Delete this note?"
        action="Delete"
        onConfirm={remove}
        onClose={() => setAsking(false)}
      >
        “{note?.title}” <strong>is deleted for good.</strong> Your agents no longer find it.
      </Confirmation>
    </>
  )
}
