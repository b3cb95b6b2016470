import { type Dirent, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { WorkspaceStats } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { LOGS_DIR, realPathInside } from '../../frame/storage/index.ts'
import { ARTIFACTS_DIR, entriesIn, sidecarOf, withFolders } from './paths.ts'

export const readArtifact = (filePath: string): string => readFileSync(artifactAt(filePath), 'utf8')

export const readPicture = (filePath: string): Uint8Array => readFileSync(artifactAt(filePath))

function artifactAt(filePath: string): string {
  const file = realPathInside(ARTIFACTS_DIR, filePath)
  if (!file || !statSync(file).isFile()) throw new ExplainedError('Artifact not found')
  return file
}

export async function getWorkspaceStats(): Promise<WorkspaceStats> {
  const artifacts = await sizeOfResults()
  const logs = entriesIn(LOGS_DIR).map(entry => sizeOf(LOGS_DIR, entry))
  return {
    artifactCount: artifacts.count,
    artifactBytes: artifacts.bytes,
    logCount: logs.length,
    logBytes: logs.reduce((total, size) => total + size, 0),
  }
}

/** How many files are measured before others are answered. */
const PIECE = 500

interface Size {
  readonly count: number
  readonly bytes: number
}

/** By what lies in a folder. It is measured anew only when something there has come or gone. */
const measured = new WeakMap<readonly Dirent[], Promise<Size>>()

/** Pictures, speech and videos of a project lie in folders of their own. */
async function sizeOfResults(): Promise<Size> {
  const folders = withFolders(ARTIFACTS_DIR).map(folder => {
    const entries = entriesIn(folder)
    const size = measured.get(entries) ?? measure(folder, entries)
    measured.set(entries, size)
    return size
  })
  const sizes = await Promise.all(folders)
  return {
    count: sizes.reduce((total, { count }) => total + count, 0),
    bytes: sizes.reduce((total, { bytes }) => total + bytes, 0),
  }
}

async function measure(folder: string, entries: readonly Dirent[]): Promise<Size> {
  const files = entries.filter(entry => !entry.isDirectory())
  const names = new Set(files.map(({ name }) => name))
  let bytes = 0
  for (const [index, file] of files.entries()) {
    bytes += sizeOf(folder, file)
    if (index % PIECE === PIECE - 1) await setImmediate()
  }
  // What is known of a film isn't another one.
  const beside = files.filter(({ name }) => names.has(sidecarOf(name))).length
  return { count: files.length - beside, bytes }
}

const sizeOf = (folder: string, { name }: Dirent) =>
  statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0
