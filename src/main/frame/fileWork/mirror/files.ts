import { hash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../storage/replaceFile.ts'
import { conflictArtifactName, withoutEnding } from './naming.ts'

/** Does some work whose failure doesn't keep the rest from being done. */
export type Attempt = (what: string, work: () => void) => void

/** Somebody else has written the file since it was read. */
export class ChangedMeanwhile extends Error {}

export const hashOf = (bytes: Uint8Array | string): string => hash('sha256', bytes)

/** A file's content; undefined if there is no such file. All other failures are thrown. */
export function readIfThere(path: string): Buffer | undefined {
  try {
    return readFileSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** Replaces the file that was read as `seen`, if it still is as it was. */
export function overwrite(path: string, bytes: Uint8Array, seen: string | undefined): void {
  makeFolder(dirname(path))
  replaceFile(path, bytes, () => {
    const now = readIfThere(path)
    if ((now && hashOf(now)) !== seen) throw new ChangedMeanwhile(`${path} has changed`)
  })
}

/** Makes a folder, but not those around it: they would take the place of a drive that is gone. */
function makeFolder(path: string): void {
  if (!statSync(path, { throwIfNoEntry: false })) mkdirSync(path)
}

/** Keeps a text that had to give way in a file beside the other one. The same text is kept only once. */
export function keepBeside(folder: string, fileName: string, bytes: Uint8Array): string {
  const start = `${withoutEnding(fileName)}.conflict-`
  const same = readdirSync(folder)
    .filter(name => name.startsWith(start))
    .map(name => join(folder, name))
    .find(path => readIfThere(path)?.equals(bytes))
  if (same) return same
  const path = join(folder, conflictArtifactName(folder, fileName, new Date()))
  overwrite(path, bytes, undefined)
  return path
}
