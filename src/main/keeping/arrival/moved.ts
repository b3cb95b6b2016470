import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { ExplainedError } from '../../frame/errors/index.ts'
import { ARRIVAL, DATABASE_FILE, draftOf, LEFT, workOnFiles } from '../../frame/fileWork/index.ts'
import { patiently } from '../../frame/storage/patiently.ts'
import { POINTER_FILE } from '../../frame/storage/pointer.ts'
import { replaceFile } from '../../frame/storage/replaceFile.ts'

/** A copy of a workspace that isn't up to date yet. */
export interface MovingCopy {
  /** The workspace's former folder. */
  readonly from: string
  /** When it was copied, as an ISO time. */
  readonly copiedAt: string
}

/** The file in the copy that says where it comes from. */
export const MOVED = 'move.json'

const note = (root: string, name: string) => join(root, ARRIVAL, name)

/** The next start at the new root takes the copy over, once this is written. */
export function planMove(copy: string, from: string): void {
  writeNote(copy, MOVED, { from, copiedAt: new Date().toISOString() } satisfies MovingCopy)
}

/** The copy that is to become the workspace at this root, if there is one. */
export const movingCopy = (root: string): MovingCopy | null => readNote<MovingCopy>(draftOf(root), MOVED)

/**
 * Whether the workspace is still in the folder that it was copied from. Once its user has emptied that folder, the copy
 * has all that is left, and the application's log may have made the folder anew.
 */
export const isStillIn = (from: string): boolean => existsSync(join(from, DATABASE_FILE))

/** Puts the copy in its place. If the workspace is still in its former folder, its latest changes are copied first. */
export async function placeMoved(root: string, { from }: MovingCopy): Promise<void> {
  const copy = draftOf(root)
  if (isStillIn(from)) {
    await workOnFiles('copyWorkspace', { from, to: copy })
    writeNote(from, LEFT, { to: root })
  }
  patiently(() => renameSync(copy, root))
}

/** Gives the move up: the workspace stays in its former folder. If it has gone from there, the copy is all that is left. */
export function abandonMove(root: string, { from }: MovingCopy): void {
  if (!isStillIn(from)) {
    throw new ExplainedError(`The workspace isn’t in ${from} any more. So its copy was kept.`)
  }
  replaceFile(POINTER_FILE, from)
  patiently(() => rmSync(draftOf(root), { recursive: true, force: true, maxRetries: 3 }))
}

/** The folder that this workspace was moved from, as long as nobody has opened it again. */
export function formerFolder(root: string): string | null {
  const from = readNote<MovingCopy>(root, MOVED)?.from
  return from && readNote<{ to: string }>(from, LEFT)?.to === root ? from : null
}

/** Where the workspace was before it was moved, also once that folder is deleted. Null if it has another one by now. */
export function formerRoot(root: string): string | null {
  const from = readNote<MovingCopy>(root, MOVED)?.from
  return from && !isStillIn(from) ? from : formerFolder(root)
}

/** Removes the note that the workspace has left this folder, since it is being opened there again. */
export const enterFolder = (root: string): void => patiently(() => rmSync(note(root, LEFT), { force: true }))

function readNote<Note>(root: string, name: string): Note | null {
  const file = note(root, name)
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : null
}

function writeNote(root: string, name: string, content: object): void {
  mkdirSync(join(root, ARRIVAL), { recursive: true, mode: 0o700 })
  replaceFile(note(root, name), JSON.stringify(content))
}
