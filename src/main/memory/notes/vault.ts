/*
 * Writes, lists, finds, marks and deletes the Markdown notes of a vault, whose folder follows from
 * the scope. New notes get a name made of day, agent and task, and never replace a file. Listing
 * and finding work on small cached heads of the notes, and the whole text is read only for notes
 * that are listed.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import type { MemoryScope, VaultNoteSummary } from '../../../contract/index.ts'
import { parseFrontmatter } from '../../artifacts/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import { replaceFile } from '../../storage/index.ts'
import { ensureMemoryDirs, resolveVaultDir } from './folders.ts'
import { extractTitle, parseTagsFromFrontmatter, previewOf } from './frontmatter.ts'
import { knownFiles } from './knownFiles.ts'
import { writeNewFile } from './newFile.ts'
import { type CorrectionNote, correctionNoteText, type VaultNote, vaultNoteText } from './noteText.ts'

const DEFAULT: MemoryScope = { type: 'default' }

/**
 * The presence of an outcomeType is what tells a correction from a task's note. A note without
 * createdAt counts as created when its file last changed.
 */
const heads = knownFiles(path => {
  const { taskId, createdAt, outcomeType } = parseFrontmatter(readFileSync(path, 'utf8'))
  const head = {
    taskId,
    createdAt: createdAt || statSync(path).mtime.toISOString(),
    isCorrection: outcomeType !== undefined,
  }
  // A copy, which doesn't hold on to the whole text.
  return structuredClone(head)
})

export function writeVaultNote(note: VaultNote): string {
  const { agentName, taskText, createdAt, scope } = note
  // For the agent "Ada B" and the task "Write a letter to the landlord", the day is followed by
  // "_ada-b_write-a-letter-to-the".
  const name = `${createdAt.slice(0, 10)}_${agentSlug(agentName)}_${taskSlug(taskText, 5)}`
  return writeNewFile(scopeFolder(scope), name, '.md', vaultNoteText(note))
}

/** What the user writes down without any task. */
export function writeManualNote(note: {
  readonly text: string
  readonly agentName: string
  readonly managerName: string
  readonly scope: MemoryScope
}): string {
  const { text, ...names } = note
  // The text serves as both task and summary, so the file name comes from its first five words.
  // All such notes share the task id "manual".
  return writeVaultNote({
    ...names,
    taskId: 'manual',
    taskText: text,
    summary: text,
    keyFacts: [],
    tags: ['manual', 'user-note'],
    connections: [],
    createdAt: new Date().toISOString(),
  })
}

/** Marking the note that no longer holds is the caller's. */
export function writeCorrectionNote(note: CorrectionNote): string {
  const { originalFilePath, agentName, taskText, scope } = note
  const now = new Date().toISOString()
  const name = `${now.slice(0, 10)}_${agentSlug(agentName)}_correction_${taskSlug(taskText, 4)}`
  // Only the original's file name goes into the note, not its folder.
  const text = correctionNoteText(note, now, originalFilePath && basename(originalFilePath))
  return writeNewFile(scopeFolder(scope), name, '.md', text)
}

/** The newest first. */
export function listVaultNotes(limit = 100, scope = DEFAULT): VaultNoteSummary[] {
  ensureMemoryDirs()
  // Sorting needs just the heads, so no more than `limit` notes are read in full. Comparing
  // strings gives the order in time as long as the dates are ISO strings in UTC, as toISOString
  // writes them.
  return [...heads(resolveVaultDir(scope))]
    .sort(({ content: { createdAt: a } }, { content: { createdAt: b } }) => (a < b ? 1 : a > b ? -1 : 0))
    .slice(0, limit)
    .map(({ name, path, content: { createdAt } }) => {
      const text = readFileSync(path, 'utf8')
      return {
        id: name.replace(/\.md$/, ''),
        filePath: path,
        title: extractTitle(name, text),
        agentName: parseFrontmatter(text).agent || 'Unknown',
        tags: parseTagsFromFrontmatter(text),
        createdAt,
        sizeBytes: statSync(path).size,
        preview: previewOf(text),
      }
    })
}

/** The note of the task's result, not one that corrects it. */
export function findVaultNoteForTask(taskId: string, scope = DEFAULT): string | null {
  ensureMemoryDirs()
  // One unreadable note doesn't keep the others from being found, whereas it makes listVaultNotes
  // throw.
  const files = heads(resolveVaultDir(scope), { skipUnreadable: true })
  return files.find(({ content }) => content.taskId === taskId && !content.isCorrection)?.path ?? null
}

/**
 * Does nothing for a missing file or a text that doesn't open with frontmatter, as there is no
 * place for the mark.
 */
export function markVaultNoteSuperseded(path: string): void {
  if (!existsSync(path)) return
  const text = readFileSync(path, 'utf8')
  if (!text.startsWith('---\n')) return
  const mark = `superseded: true\nsupersededAt: ${new Date().toISOString()}\n`
  // The mark goes in front of the existing fields; slice(4) skips the opening "---" and its line
  // break, which are written anew.
  replaceFile(path, `---\n${mark}${text.slice(4)}`)
}

export function readVaultNote(path: string): string {
  if (!existsSync(path)) throw new ExplainedError('Note not found')
  return readFileSync(path, 'utf8')
}

/**
 * A note that is already gone is no error.
 */
export function deleteVaultNote(path: string): void {
  rmSync(path, { force: true })
}

function scopeFolder(scope = DEFAULT): string {
  ensureMemoryDirs()
  const folder = resolveVaultDir(scope)
  mkdirSync(folder, { recursive: true })
  return folder
}

/**
 * Each other character becomes one hyphen: "Ada B." gives "ada-b-".
 */
const agentSlug = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, '-')

/**
 * Unlike in agentSlug, other characters vanish: "Zoë's plan: call Bob" gives "zos-plan-call-bob".
 * A text without any Latin letters or digits gives an empty slug, and writeNewFile then tells
 * equal names apart by number.
 */
function taskSlug(text: string, words: number): string {
  const plain = text.toLowerCase().replace(/[^a-z0-9\s]/g, '')
  return plain.trim().split(/\s+/).slice(0, words).join('-')
}
