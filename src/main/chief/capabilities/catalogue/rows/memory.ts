// biome-ignore-all lint/suspicious/noTemplateCurlyInString: a call fills the placeholders in
import type { CapabilityDescriptor } from '../types.ts'
import { fill, fillIfGiven, leaveToUser, optional, param, press } from './parts.ts'

/**
 * Describes how memory notes are listed, read, searched, written and deleted, all starting from
 * the memory view. Reading and deleting select a note through the parameter declared here, whose
 * name matches `${note}` in the control id. Searching and writing take free text instead and pass
 * it on with `fill`, which refers to a parameter by name and needs no placeholder.
 */
const note = param('note', 'noteRef', 'the note, by its id, its title or a part of its text')

/**
 * `memory.search` ends by filling a field, which would count as `changes`; `readsBack` makes it
 * `reads`. `memory.write` fills the title only if one is given, but the text in any case, and both
 * before the save. The delete button's id names no note, so the selection before it decides which
 * note the user is asked to delete.
 */
export const MEMORY_ROWS: readonly CapabilityDescriptor[] = [
  {
    id: 'memory.view',
    title: 'View memory notes',
    description: 'Opens the memory view and reads the list of notes.',
    gate: 'none',
    read: true,
    params: [],
    steps: [press('app.play-click-3.memory', 'memory')],
  },
  {
    id: 'memory.read',
    title: 'Read a memory note',
    description: 'Opens a note in the memory view and reads it.',
    gate: 'none',
    read: true,
    params: [note],
    steps: [press('app.play-click-3.memory', 'memory'), press('app.selected.${note}', 'note')],
  },
  {
    id: 'memory.search',
    title: 'Search memory notes',
    description:
      'Opens the memory view, filters its notes and reads the notes that match. A note matches that has every word of the query; where none has, those with some of them are shown, the nearest first.',
    gate: 'none',
    readsBack: true,
    params: [param('query', 'string', 'what to look for')],
    steps: [press('app.play-click-3.memory', 'memory'), fill('app.search-notes', 'query', 'filtered')],
  },
  {
    id: 'memory.write',
    title: 'Write a memory note',
    description: 'Opens the memory view and saves a new note.',
    gate: 'none',
    effect: 'adds',
    params: [
      param('text', 'string', "the note's text"),
      optional(param('title', 'string', "the note's title")),
    ],
    steps: [
      press('app.play-click-3.memory', 'memory'),
      press('app.new-note', 'composer'),
      fillIfGiven('app.note-title', 'title'),
      fill('app.note-body', 'text', 'written'),
      press('app.note-save', 'saved'),
    ],
  },
  {
    id: 'memory.delete',
    title: 'Delete a memory note',
    description:
      'Opens a note in the memory view and stops at its delete button; the user confirms by pressing it.',
    gate: 'destructive',
    params: [note],
    steps: [
      press('app.play-click-3.memory', 'memory'),
      press('app.selected.${note}', 'selected'),
      leaveToUser('app.delete', 'destructive — deletes the selected memory note; you confirm'),
    ],
  },
]
