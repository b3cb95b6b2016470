/*
 * Lists the saved notes and lets the user or the chief search, open, write and delete them.
 * useNotes supplies the notes, useSearch narrows them to the query, and the project filter is
 * applied here to what the search found. Clicking a row runs read, which fetches the note's file
 * and puts both into open, from which NoteSheet draws. Unsaved notes live in drafts, outside the
 * component, and the last of them appears in NoteComposer. After a note is saved or deleted, again
 * reads the list anew.
 */
import { useEffect, useRef, useState } from 'react'
import type { NoteSummary } from '../../../../../contract/index.ts'
import {
  ErrorLine,
  isDriven,
  onControlWanted,
  RegButton,
  RegField,
  useAction,
  useLatest,
} from '../../../../shared/index.ts'
import { fileManagerLabel } from '../../../lib/platform.ts'
import { projectNow } from '../../../lib/player/runFlow.ts'
import { useBegun } from '../../../lib/useBegun.ts'
import { counted, grouped, listName } from '../../../lib/wording.ts'
import { passFocus } from '../../controls/passFocus.ts'
import { Older, PIECE } from '../Older.tsx'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { beginDraft, begunNote, isBlankDraft, leaveDrafts, useDraft } from './drafts.ts'
import { EmptyMemory } from './EmptyMemory.tsx'
import { NoteComposer } from './NoteComposer.tsx'
import { NoteRow } from './NoteRow.tsx'
import { NoteSheet, type OpenNote } from './NoteSheet.tsx'
import { linkedNote, useNotes, useSearch } from './useNotes.ts'

/**
 * One shared array, because useSearch searches again whenever the identity of notes changes. A new
 * [] at each render would start a search after every render until the notes are there.
 */
const NONE: readonly NoteSummary[] = []

/** The notes of agents and of the user. They can be searched, read, written and deleted. */
export function MemoryView() {
  const { value, error, again } = useNotes()
  const draft = useDraft()
  useBegun(begunNote)
  const composer = useRef<HTMLDivElement>(null)
  // React gets leaveDrafts as the cleanup, so it runs when the view goes, not when it appears. It
  // drops the chief's draft and blank ones.
  useEffect(() => leaveDrafts, [])
  const [query, setQuery] = useState('')
  const [onlyProject, setOnlyProject] = useState(false)
  const [open, setOpen] = useState<OpenNote | null>(null)
  const folder = useAction(() => window.tavik.memoryVault.openFolder())
  const read = useAction(async (note: NoteSummary) => {
    // The file is read before the state is set, so the sheet never opens without its text. If
    // reading fails, whatever was open stays, and read.error is shown above the list.
    setOpen({ ...note, file: await window.tavik.memoryVault.readNote(note.filePath) })
  })

  const { project, notes = NONE } = value ?? {}
  // The names include those of archived projects, so their notes still show where they belong,
  // although such a project can't be the current one.
  const projectOf = (note: NoteSummary | null) => value?.projectNames.get(note?.projectId ?? '')
  // The filter only counts while there is a current project. Without one the whole list is shown,
  // even if onlyProject is still true.
  const narrowed = onlyProject && project !== undefined
  // Here wanted is the query that led to found, not what stands in the field. The texts below use
  // wanted, so that they fit the list while a newer search is under way.
  const { query: wanted, found: all = NONE, isNear, error: searchError } = useSearch(query.trim(), notes)
  // Computed even when the filter is off, since its button shows the number.
  const ofProject = all.filter(note => note.projectId === project?.id)
  const found = narrowed ? ofProject : all
  const [shown, setShown] = useState(PIECE)

  const showAll = () => {
    setOnlyProject(false)
    setQuery('')
    setOpen(null)
  }

  /** Moves the focus to the next note in the list, or to the one before, since this one is deleted. */
  const passOn = (note: NoteSummary) => {
    // With the notes a, b and c, deleting b leads to c, and deleting c leads back to b. If the
    // note isn't in the list, at is -1 and the first row is taken. An empty list leaves only the
    // button for a new note.
    const at = found.findIndex(({ id }) => id === note.id)
    const heir = found[at + 1] ?? found[at - 1]
    passFocus(heir ? `app.selected.${heir.id}` : 'app.new-note')
  }

  // Shows a note that the chief is looking for. It may be filtered out, too far down in the list, or so new that the
  // list doesn't have it yet.
  const bring = useLatest((controlId: string) => {
    // The id is all that follows the prefix that NoteRow puts before it. Other controls are none
    // of this view's business.
    const id = /^app\.selected\.(.+)$/.exec(controlId)?.[1]
    if (id === undefined) return
    showAll()
    // A note at index 120 needs 121 rows. One that isn't in the list gives -1 + 1 = 0, so the
    // number of rows stays as it is; it never shrinks here.
    setShown(Math.max(shown, notes.findIndex(note => note.id === id) + 1))
    void again()
  })
  // The arrow function looks up bring.current at each call, so it works with the present notes and
  // rows without subscribing anew at each render.
  useEffect(() => onControlWanted(id => bring.current(id)), [bring])

  return (
    <>
      <ViewHead title="Memory">
        <RegButton
          regId="app.new-note"
          surface="memory"
          className="button small"
          onClick={event => {
            // While the user is writing a note, the chief can't begin one, since that would replace theirs on the page.
            const isWriting = draft && !draft.isChiefs && !isBlankDraft(draft)
            // Only refused while the focus is within the composer. Otherwise beginDraft lays the
            // chief's note over the user's, which comes back when the chief's is closed.
            if (!event.nativeEvent && isWriting && composer.current?.contains(document.activeElement)) {
              return { ok: false, error: 'The user is writing a note there. Try again when it is saved.' }
            }
            // A null project makes it a note that all share, as happens whenever the list isn't
            // narrowed.
            beginDraft(
              narrowed ? projectNow(Boolean(event.nativeEvent), project.id) : null,
              !event.nativeEvent,
            )
            if (event.nativeEvent) passFocus('app.note-body')
          }}
        >
          New note
        </RegButton>
      </ViewHead>
      {draft && <NoteComposer ref={composer} draft={draft} onSaved={again} />}
      <div className={rows.search}>
        <RegField
          regId="app.search-notes"
          role="searchbox"
          surface="memory"
          className="field"
          placeholder="Search notes"
          value={query}
          onChange={event => {
            // The chief looks for an answer, wherever it stands.
            if (isDriven()) setOnlyProject(false)
            setQuery(event.target.value)
          }}
        />
      </div>
      <div className={rows.filters}>
        <RegButton
          regId="app.secondary-tab"
          surface="memory"
          className={`cut ${rows.filter}`}
          aria-pressed={!narrowed}
          onClick={showAll}
        >
          {`All ${grouped(all.length)}`}
        </RegButton>
        {project && (
          <RegButton
            regId="app.notes-of-project"
            surface="memory"
            className={`cut ${rows.filter}`}
            aria-pressed={narrowed}
            onClick={() => setOnlyProject(true)}
          >
            {`${project.name} ${grouped(ofProject.length)}`}
          </RegButton>
        )}
        <RegButton
          regId="app.finder-3"
          surface="memory"
          className={`cut ${rows.filter} ${rows.last}`}
          title="Open the folder of the notes"
          onClick={() => folder.run()}
        >
          {fileManagerLabel()}
        </RegButton>
      </div>
      <ErrorLine className={rows.error}>{read.error ?? folder.error ?? searchError ?? error}</ErrorLine>
      <ErrorLine className={rows.error}>
        {value?.stats.loss && `The last result could not be noted down. ${value.stats.loss}`}
      </ErrorLine>
      {value && found.length === 0 && (
        <p className={`empty ${rows.empty}`}>
          {wanted ? (
            `No note matches “${wanted}”.`
          ) : (
            <EmptyMemory stats={value.stats} project={narrowed ? project.name : null} />
          )}
        </p>
      )}
      {value?.stats.hindrance && found.length > 0 && (
        <p className={`second ${rows.near}`}>
          <EmptyMemory stats={value.stats} project={null} />
        </p>
      )}
      {isNear && found.length > 0 && (
        <p className={`second ${rows.near}`}>No note has all these words. The nearest:</p>
      )}
      {found.length > 0 && (
        <ul
          className={`plain ${rows.list}`}
          aria-label={listName(
            'Notes',
            narrowed && `of the project “${project.name}”`,
            !isNear && wanted && `that match “${wanted}”`,
          )}
        >
          {found.slice(0, shown).map((note, index) => (
            <li key={note.filePath} aria-posinset={index + 1} aria-setsize={found.length}>
              <NoteRow
                note={note}
                project={projectOf(note)}
                isOpen={note.id === open?.id}
                onOpen={read.run}
              />
            </li>
          ))}
          {found.length > shown && (
            <Older
              key={shown}
              regId="app.older-notes"
              surface="memory"
              onMore={() => setShown(shown + PIECE)}
            >
              {counted(found.length - shown, 'older note')}
            </Older>
          )}
        </ul>
      )}
      <NoteSheet
        note={open}
        project={projectOf(open)}
        noteOf={link => linkedNote(notes, link)}
        onOpen={read.run}
        onClose={() => setOpen(null)}
        onDeleted={note => {
          // The focus is passed on before the notes are read again, while the deleted one still
          // has a place in found from which its neighbour can be told.
          passOn(note)
          return again()
        }}
      />
    </>
  )
}
