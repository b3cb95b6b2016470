import { useEffect, useRef, useState } from 'react'
import { onControlWanted, RegButton, RegField, useAction, useLatest } from '../../../../shared/index.ts'
import { fileManagerLabel } from '../../../lib/platform.ts'
import { grouped } from '../../../lib/wording.ts'
import { ErrorLine } from '../../controls/ErrorLine.tsx'
import { passFocus } from '../../controls/passFocus.ts'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { Composer } from './Composer.tsx'
import { beginDraft, isBlank, leaveDrafts, useDraft } from './drafts.ts'
import { EmptyMemory } from './EmptyMemory.tsx'
import styles from './MemoryView.module.css'
import { NoteRow } from './NoteRow.tsx'
import { NoteSheet, type OpenNote } from './NoteSheet.tsx'
import { linkedNote, matches, type Note, useNotes, useSearch } from './useNotes.ts'

/** The notes that agents and the user keep: to find, read, write and delete. */
export function MemoryView() {
  const { value, error, again } = useNotes()
  const draft = useDraft()
  const composer = useRef<HTMLDivElement>(null)
  useEffect(() => leaveDrafts, [])
  const [query, setQuery] = useState('')
  const [onlyProject, setOnlyProject] = useState(false)
  const [open, setOpen] = useState<OpenNote | null>(null)
  const folder = useAction(() => window.tavik.memoryVault.openFolder())
  const read = useAction(async (note: Note) => {
    setOpen({ ...note, file: await window.tavik.memoryVault.readNote(note.filePath) })
  })

  const { project, notes = [], isCut } = value ?? {}
  const narrowed = onlyProject && project !== undefined
  const search = useSearch(query.trim(), project)
  const wanted = search.query
  const all = wanted ? notes.filter(note => matches(note, wanted, search.fullText)) : notes
  const ofProject = all.filter(note => note.ofProject)
  const found = narrowed ? ofProject : all

  const showAll = () => {
    setOnlyProject(false)
    setQuery('')
    setOpen(null)
  }

  /** The next one in the list takes its place, or the one before. */
  const passOn = (note: Note) => {
    const at = found.findIndex(({ id }) => id === note.id)
    const heir = found[at + 1] ?? found[at - 1]
    passFocus(heir ? `app.selected.${heir.id}` : 'app.new-note')
  }

  // The chief looks for a note that is filtered out, or too new for the list.
  const bring = useLatest((controlId: string) => {
    if (!controlId.startsWith('app.selected.')) return
    showAll()
    void again()
  })
  useEffect(() => onControlWanted(id => bring.current(id)), [bring])

  return (
    <>
      <ViewHead title="Memory">
        <RegButton
          regId="app.new-note"
          surface="memory"
          className="button small"
          onClick={event => {
            // The chief's note would take the place of the words that are being written.
            const isWriting = draft && !draft.isChiefs && !isBlank(draft)
            if (!event.nativeEvent && isWriting && composer.current?.contains(document.activeElement)) {
              return { ok: false, error: 'The user is writing a note there. Try again when it is saved.' }
            }
            beginDraft(narrowed ? project.id : null, !event.nativeEvent)
            if (event.nativeEvent) passFocus('app.note-body')
          }}
        >
          New note
        </RegButton>
      </ViewHead>
      {draft && <Composer ref={composer} draft={draft} onSaved={again} />}
      <div className={styles.search}>
        <RegField
          regId="app.search-notes"
          surface="memory"
          className="field"
          placeholder="Search notes"
          value={query}
          onChange={event => setQuery(event.target.value)}
        />
      </div>
      <div className={rows.filters}>
        <RegButton
          regId="app.secondary-tab"
          surface="memory"
          className={rows.filter}
          aria-pressed={!narrowed}
          onClick={showAll}
        >
          {`All ${grouped(all.length)}`}
        </RegButton>
        {project && (
          <RegButton
            regId="app.notes-of-project"
            surface="memory"
            className={rows.filter}
            aria-pressed={narrowed}
            onClick={() => setOnlyProject(true)}
          >
            {`${project.name} ${grouped(ofProject.length)}`}
          </RegButton>
        )}
        <RegButton
          regId="app.finder-3"
          surface="memory"
          className={`${rows.filter} ${rows.last}`}
          title="Open the folder of the notes"
          onClick={() => folder.run()}
        >
          {fileManagerLabel()}
        </RegButton>
      </div>
      <ErrorLine className={rows.error}>{read.error ?? folder.error ?? search.error ?? error}</ErrorLine>
      {value && found.length === 0 && (
        <p className={`empty ${rows.empty}`}>
          {wanted ? (
            `No note matches “${wanted}”.`
          ) : (
            <EmptyMemory waiting={value.stats.stagingCount} project={narrowed ? project.name : null} />
          )}
        </p>
      )}
      {found.length > 0 && (
        // Who reads the page as text gets the open note alone.
        <ul className={rows.list} aria-hidden={open !== null || undefined}>
          {found.map(note => (
            <li key={note.filePath}>
              <NoteRow note={note} onOpen={read.run} />
            </li>
          ))}
          {isCut && (
            <li className={`empty ${rows.empty}`}>
              Older notes are in the folder, which {fileManagerLabel()} opens.
            </li>
          )}
        </ul>
      )}
      <NoteSheet
        note={open}
        noteOf={link => linkedNote(notes, link)}
        onOpen={read.run}
        onClose={() => setOpen(null)}
        onDeleted={note => {
          passOn(note)
          return again()
        }}
      />
    </>
  )
}
