import { existsSync, readdirSync, readFileSync, statSync, watch } from 'node:fs'
import { basename, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { VaultNoteSummary } from '../../../../contract/index.ts'
import { ANYBODY, STRANGERS, workOfTask } from '../../../../contract/workOf.ts'
import { normalizeLineEndings } from '../../../frame/storage/index.ts'
import { fold } from '../../../frame/text/index.ts'
import { authorsNamed } from '../../../records/agents/index.ts'
import { parseFrontmatter } from '../../../records/artifacts/index.ts'
import { getTask } from '../../../records/tasks/index.ts'
import { extractTitle, parseTagsFromFrontmatter, previewOf, searchedIn } from './frontmatter.ts'
import { BY_USER } from './noteText.ts'

interface KnownNote {
  readonly summary: VaultNoteSummary
  readonly taskId: string | undefined
  readonly isCorrection: boolean
  /** The text that is searched, folded. */
  readonly text: string
}

/** How many notes are read before others are answered. */
export const PIECE = 20

/** By folder: the notes that have been read, by their names. */
const folders = new Map<string, Map<string, KnownNote>>()

/** The notes directly in a folder. They are only read again after a change, but that can come from any program. */
export function notesIn(folder: string): readonly KnownNote[] {
  const known = knownIn(folder)
  return namesIn(folder).flatMap(name => noteIn(folder, name, known) ?? [])
}

/** Reads the notes of these folders a few at a time, so that others are answered before `notesIn` has them all. */
export async function readAhead(folders: readonly string[]): Promise<void> {
  for (const folder of folders) {
    const known = knownIn(folder)
    const unread = namesIn(folder).filter(name => !known.has(name))
    for (const [index, name] of unread.entries()) {
      noteIn(folder, name, known)
      if (index % PIECE === 0) await setImmediate()
    }
    // Only to list them takes a while if there are many.
    await setImmediate()
  }
}

const namesIn = (folder: string) =>
  existsSync(folder) ? readdirSync(folder).filter(name => name.endsWith('.md')) : []

function knownIn(folder: string): Map<string, KnownNote> {
  const known = folders.get(folder) ?? new Map<string, KnownNote>()
  if (!folders.has(folder) && existsSync(folder) && forgetChanged(folder, known)) folders.set(folder, known)
  return known
}

function noteIn(folder: string, name: string, known: Map<string, KnownNote>): KnownNote | null {
  const note = known.get(name) ?? read(join(folder, name))
  if (note) known.set(name, note)
  return note
}

export const readNote = (path: string): string => normalizeLineEndings(readFileSync(path, 'utf8'))

/** Reads a note. Null if it is gone. If it can't be read it is listed all the same, and says why when it is opened. */
function read(path: string): KnownNote | null {
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found?.isFile()) return null
  const name = basename(path)
  const text = textOf(path)
  const { taskId, agent, createdAt, outcomeType } = parseFrontmatter(text)
  const summary = {
    id: name.replace(/\.md$/, ''),
    filePath: path,
    title: extractTitle(name, text),
    agentName: agent || 'Unknown',
    agentId: authorsOf(taskId, agent),
    tags: parseTagsFromFrontmatter(text),
    createdAt: createdAt || found.mtime.toISOString(),
    sizeBytes: found.size,
    preview: previewOf(text),
  }
  // The copy lets go of the whole text, of which these are parts.
  const head = structuredClone({ summary, taskId, isCorrection: outcomeType !== undefined })
  const told = searchedIn(text)
  // A file from elsewhere may not contain its title, which is its name.
  return { ...head, text: fold(text.includes(summary.title) ? told : `${summary.title}\n${told}`) }
}

/**
 * Whose words a note may have. If its task is gone, it is by whoever has or had that agent's name, and if
 * nobody has, it can be anyone. The chief also writes notes as the user does, perhaps of what it has read.
 */
function authorsOf(taskId: string | undefined, name: string | undefined): string {
  if (taskId === BY_USER) return STRANGERS
  const task = taskId && getTask(taskId)
  if (task) return workOfTask(task)
  const named = name ? authorsNamed(name) : []
  return [...(named.length > 0 ? named : [taskId && ANYBODY]), STRANGERS].filter(Boolean).join(' ')
}

function textOf(path: string): string {
  try {
    return readNote(path)
  } catch (error) {
    console.warn('[Memory] A note can’t be read:', error)
    return ''
  }
}

/**
 * Watches a folder, so that changed notes are read again. False if the system can't do that; then notes have to be read
 * each time.
 */
function forgetChanged(folder: string, known: Map<string, KnownNote>): boolean {
  try {
    const watcher = watch(folder, { persistent: false }, (_event, name) => {
      if (name === null || name === basename(folder)) watcher.close()
      else known.delete(name)
    })
    watcher.on('error', () => watcher.close()).on('close', () => folders.delete(folder))
    return true
  } catch (error) {
    console.warn(`[Memory] The notes in ${folder} are read anew each time:`, error)
    return false
  }
}
