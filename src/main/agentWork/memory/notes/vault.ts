import { existsSync, readFileSync, rmSync } from 'node:fs'
import { basename } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { MemoryScope, NoteSummary, VaultNoteSummary } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { patiently, replaceFile } from '../../../frame/storage/index.ts'
import { wordsIn, wordsWithin } from '../../../frame/text/index.ts'
import { ensureMemoryDirs, makeVaultDir, noteFolders, resolveVaultDir, VAULT_DIR } from './folders.ts'
import { notesIn, PIECE, readAhead, readNote } from './knownNotes.ts'
import { writeNewFile } from './newFile.ts'
import {
  BY_USER,
  type CorrectionNote,
  correctionNoteText,
  type VaultNote,
  vaultNoteText,
} from './noteText.ts'

const DEFAULT: MemoryScope = { type: 'default' }

export function writeVaultNote(note: VaultNote): string {
  const { agentName, taskText, createdAt, scope } = note
  const name = `${createdAt.slice(0, 10)}_${agentSlug(agentName)}_${taskSlug(taskText, 5)}`
  return writeNewFile(makeVaultDir(scope), name, '.md', vaultNoteText(note))
}

/** Writes a note that the user has made without a task. */
export function writeManualNote(note: {
  readonly text: string
  readonly agentName: string
  readonly managerName: string
  readonly scope: MemoryScope
}): string {
  const { text, ...names } = note
  return writeVaultNote({
    ...names,
    taskId: BY_USER,
    taskText: text,
    summary: text,
    keyFacts: [],
    tags: ['manual', 'user-note'],
    connections: [],
    createdAt: new Date().toISOString(),
  })
}

/** Writes a note that corrects another. The caller has to mark the other one. */
export function writeCorrectionNote(note: CorrectionNote): string {
  const { originalFilePath, agentName, taskText, scope } = note
  const now = new Date().toISOString()
  const name = `${now.slice(0, 10)}_${agentSlug(agentName)}_correction_${taskSlug(taskText, 4)}`
  const text = correctionNoteText(note, now, originalFilePath && basename(originalFilePath))
  return writeNewFile(makeVaultDir(scope), name, '.md', text)
}

/** Reads all notes that haven't been read yet, without keeping others waiting. */
export const readNotesAhead = (): Promise<void> => readAhead(noteFolders().map(({ folder }) => folder))

/** The notes of a scope, the newest first. */
export function listVaultNotes(limit = 100, scope = DEFAULT): VaultNoteSummary[] {
  ensureMemoryDirs()
  return newestFirst(notesIn(resolveVaultDir(scope)).map(({ summary }) => summary)).slice(0, limit)
}

/**
 * The titles of the newest notes that are wanted, by their tasks and by whose words they may have. Others are answered
 * meanwhile: there can be thousands of notes before the first that is wanted.
 */
export async function titlesOf(
  scope: MemoryScope,
  isWanted: (taskId: string, workOf: string) => boolean,
  limit = 20,
): Promise<string[]> {
  const folder = resolveVaultDir(scope)
  await readAhead([folder])
  const notes = notesIn(folder).toSorted((a, b) => byTime(a.summary, b.summary))
  const titles: string[] = []
  for (const [index, { taskId = '', summary }] of notes.entries()) {
    if (titles.length === limit) break
    if (isWanted(taskId, summary.agentId ?? '')) titles.push(summary.title)
    if (index % PIECE === 0) await setImmediate()
  }
  return titles
}

/** A note of any scope, with all that a search reads of it, folded. */
export interface SearchedNote extends NoteSummary {
  readonly text: string
}

/** The notes with every word of the query, or all notes, the newest first. */
export function searchNotes(query = ''): SearchedNote[] {
  const words = wordsIn(query)
  return allNotes().filter(({ text }) => words.every(word => text.includes(word)))
}

/**
 * The notes with any word of the query, the best match first. A word counts more if fewer notes have it, so that "what
 * is my VAT number" finds "VAT 123".
 */
export function searchNearNotes(query: string): SearchedNote[] {
  const notes = allNotes()
  const scores = new Map<SearchedNote, number>()
  for (const word of wordsWithin(query)) {
    const having = notes.filter(({ text }) => text.includes(word))
    for (const note of having) scores.set(note, (scores.get(note) ?? 0) + 1 / having.length)
  }
  return [...scores].toSorted(([, a], [, b]) => b - a).map(([note]) => note)
}

function allNotes(): SearchedNote[] {
  const notes = noteFolders().flatMap(({ folder, projectId }) =>
    notesIn(folder).map(({ summary: { preview, ...summary }, text }) => {
      // Two folders can hold the same file name, but an id has to name one note.
      const id = folder === VAULT_DIR ? summary.id : `${basename(folder)}/${summary.id}`
      return { ...summary, id, projectId, text }
    }),
  )
  return newestFirst(notes)
}

interface Dated {
  readonly createdAt: string
}

const newestFirst = <Note extends Dated>(notes: Note[]) => notes.sort(byTime)

/** The newest first. */
const byTime = ({ createdAt: a }: Dated, { createdAt: b }: Dated) => (a < b ? 1 : a > b ? -1 : 0)

/** The note of the task's result, not one that corrects it. */
export function findVaultNoteForTask(taskId: string, scope = DEFAULT): string | null {
  ensureMemoryDirs()
  const notes = notesIn(resolveVaultDir(scope))
  return notes.find(note => note.taskId === taskId && !note.isCorrection)?.summary.filePath ?? null
}

export function markVaultNoteSuperseded(path: string): void {
  if (!existsSync(path)) return
  const text = readFileSync(path, 'utf8')
  const [opening, lineEnd] = /^---(\r?\n)/.exec(text) ?? []
  if (!opening) return
  const mark = ['superseded: true', `supersededAt: ${new Date().toISOString()}`, ''].join(lineEnd)
  replaceFile(path, `${opening}${mark}${text.slice(opening.length)}`)
}

export function readVaultNote(path: string): string {
  if (!existsSync(path)) throw new ExplainedError('Note not found')
  return readNote(path)
}

export function deleteVaultNote(path: string): void {
  patiently(() => rmSync(path, { force: true }))
}

const agentSlug = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, '-')

function taskSlug(text: string, words: number): string {
  const plain = text.toLowerCase().replace(/[^a-z0-9\s]/g, '')
  return plain.trim().split(/\s+/).slice(0, words).join('-')
}
