import { useDeferredValue, useEffect, useState } from 'react'
import { onControlWanted, RegButton, RegField, useAction, useLatest } from '../../../../shared/index.ts'
import { fileManagerLabel } from '../../../lib/platform.ts'
import { ErrorLine } from '../ErrorLine.tsx'
import rows from '../rows.module.css'
import { ViewHead } from '../ViewHead.tsx'
import { Composer } from './Composer.tsx'
import styles from './MemoryView.module.css'
import { NoteRow } from './NoteRow.tsx'
import { NoteSheet, type OpenNote } from './NoteSheet.tsx'
import { matches, type Note, useNotes } from './useNotes.ts'

/** The notes that agents and the user keep: to find, read, write and delete. */
export function MemoryView() {
  const { value, error, again } = useNotes()
  const [composing, setComposing] = useState(false)
  const [query, setQuery] = useState('')
  const [onlyProject, setOnlyProject] = useState(false)
  const [open, setOpen] = useState<OpenNote | null>(null)
  const folder = useAction(() => window.tavik.memoryVault.openFolder())
  const read = useAction(async (note: Note) => {
    setOpen({ ...note, file: await window.tavik.memoryVault.readNote(note.filePath) })
  })

  const { project, notes = [], isCut } = value ?? {}
  const ofProject = notes.filter(note => note.ofProject)
  const narrowed = onlyProject && project !== undefined
  const listed = narrowed ? ofProject : notes
  const wanted = useDeferredValue(query).trim()
  const found = wanted ? listed.filter(note => matches(note, wanted)) : listed

  const showAll = () => {
    setOnlyProject(false)
    setQuery('')
    setOpen(null)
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
          onClick={() => setComposing(true)}
        >
          New note
        </RegButton>
      </ViewHead>
      {composing && (
        <Composer
          projectId={narrowed ? project.id : null}
          onClose={() => setComposing(false)}
          onSaved={again}
        />
      )}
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
          {`All ${notes.length}`}
        </RegButton>
        {project && (
          <RegButton
            regId="app.notes-of-project"
            surface="memory"
            className={rows.filter}
            aria-pressed={narrowed}
            onClick={() => setOnlyProject(true)}
          >
            {`${project.name} ${ofProject.length}`}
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
      <ErrorLine>{read.error ?? folder.error ?? error}</ErrorLine>
      {value && found.length === 0 && (
        <p className={`empty ${rows.empty}`}>{emptySentence(wanted, narrowed ? project.name : null)}</p>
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
      <NoteSheet note={open} onClose={() => setOpen(null)} onDeleted={again} />
    </>
  )
}

function emptySentence(query: string, project: string | null): string {
  if (query) return `No note matches “${query}”.`
  if (project) return `What your agents find out for ${project} is noted here; New note adds one of your own.`
  return 'Your agents’ results are noted here once they are done; New note adds one of your own.'
}
