/*
 * Shows an opened note in a sheet, from which it can be copied, deleted or left for a linked note.
 * The raw file passes through readableNote, which strips the head and fillers, then withoutLinks,
 * which takes out the parts made of links, and belowTitle, which drops a repeated title. Those
 * links come back as buttons under the text, while copying takes the text with the links still in
 * it. Which note is open is decided by the parent, through onOpen and onClose.
 */
import { useState } from 'react'
import type { NoteSummary } from '../../../../../contract/index.ts'
import { RegButton } from '../../../../shared/index.ts'
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import { inFull, shortTitle } from '../../../lib/wording.ts'
import { CopyButton } from '../../controls/CopyButton.tsx'
import { Facts } from '../../controls/Facts.tsx'
import { passFocus } from '../../controls/passFocus.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'
import { Sheet } from '../../layers/Sheet.tsx'
import styles from './MemoryView.module.css'
import { belowTitle, readableNote, withoutLinks } from './noteText.ts'

export interface OpenNote extends NoteSummary {
  /**
   * The whole content of the file, with its front matter, which tells whether the note is
   * superseded.
   */
  readonly file: string
}

interface NoteSheetProps {
  /**
   * Null closes the sheet. The component stays mounted then, so everything below has to cope with
   * a missing note.
   */
  note: OpenNote | null
  /** The name of the project to which the note belongs. */
  project: string | undefined
  /** Finds the note to which a link leads. */
  noteOf(link: string): NoteSummary | undefined
  onOpen(note: NoteSummary): unknown
  onClose(): void
  /**
   * Called once the note is deleted and the sheet has been told to close.
   */
  onDeleted(note: NoteSummary): unknown
}

export function NoteSheet({ note, project, noteOf, onOpen, onClose, onDeleted }: NoteSheetProps) {
  const [asking, setAsking] = useState(false)
  // With no note open this works on an empty text, which gives no parts and no badge.
  const { text, superseded } = readableNote(note?.file ?? '')
  const told = withoutLinks(text)
  // Runs only after the user has confirmed. If deleting fails, the answer is handed back and the
  // sheet stays open with its note.
  const remove = async () => {
    if (!note) return
    const answer = await window.tavik.memoryVault.deleteNote(note.filePath)
    if (!answer.ok) return answer
    onClose()
    // The note is still at hand after onClose, since this function keeps the one from the render
    // in which it was made. The parent needs it to find the neighbour that gets the focus.
    await onDeleted(note)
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
              <span key={tag} className="badge" data-tvk-work-of={note.agentId}>
                {tag}
              </span>
            ))}
          </>
        }
        title={shortTitle(note?.title ?? '')}
        workOf={note?.agentId}
        about={note && <Facts of={[note.agentName.toUpperCase(), project, inFull(note.createdAt)]} />}
        error={null}
        onClose={onClose}
        buttons={
          <>
            <CopyButton regId="app.note-copy" surface="memory" text={text} markdown={text}>
              Copy note
            </CopyButton>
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
        <Markdown text={belowTitle(told.text, note?.title ?? '')} />
        {told.parts.map(({ caption, links }) => (
          <section key={caption} className={styles.links}>
            <h3 className="caption">{caption}</h3>
            {links.map(link => (
              <NoteLink key={link} link={link} note={noteOf(link)} onOpen={onOpen} />
            ))}
          </section>
        ))}
      </Sheet>
      <Confirmation
        open={asking}
        regId="app.delete"
        title="Delete this note?"
        action="Delete"
        onConfirm={remove}
        onClose={() => setAsking(false)}
      >
        “<bdi>{shortTitle(note?.title ?? '')}</bdi>” <strong>is deleted for good.</strong> Kaelo no longer
        finds it when searching.
      </Confirmation>
    </>
  )
}

interface NoteLinkProps {
  link: string
  /** Undefined if the note was deleted. */
  note: NoteSummary | undefined
  onOpen(note: NoteSummary): unknown
}

function NoteLink({ link, note, onOpen }: NoteLinkProps) {
  // With no note to open, the name is still shown, but as plain text instead of a button.
  if (!note) return <p className="second">{link}</p>
  return (
    <RegButton
      regId={`app.note-link.${note.id}`}
      surface="memory"
      className={styles.link}
      onClick={event => {
        // The link vanishes with its note, so the focus moves to a button of the new one.
        if (event.nativeEvent) passFocus('app.note-copy')
        return onOpen(note)
      }}
    >
      <bdi>{shortTitle(note.title)}</bdi>
    </RegButton>
  )
}
