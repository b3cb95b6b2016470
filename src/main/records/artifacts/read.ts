import { type Dirent, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import type { WorkspaceStats } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { LOGS_DIR, realPathInside } from '../../frame/storage/index.ts'
import { ARTIFACTS_DIR, entriesIn } from './paths.ts'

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

let measured: { readonly entries: readonly Dirent[]; readonly size: Promise<Size> } | undefined

interface Size {
  readonly count: number
  readonly bytes: number
}

/** Measured anew only when a result has come or gone. */
function sizeOfResults(): Promise<Size> {
  const entries = entriesIn(ARTIFACTS_DIR)
  if (measured?.entries !== entries) measured = { entries, size: measure(entries) }
  return measured.size
}

async function measure(entries: readonly Dirent[]): Promise<Size> {
  let bytes = 0
  for (const [index, entry] of entries.entries()) {
    bytes += sizeOf(ARTIFACTS_DIR, entry)
    if (index % PIECE === PIECE - 1) await setImmediate()
  }
  return { count: entries.length, bytes }
}

const sizeOf = (folder: string, { name }: Dirent) =>
  statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0
