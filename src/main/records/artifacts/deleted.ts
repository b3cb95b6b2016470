import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { basename, join, parse } from 'node:path'
import { patiently } from '../../frame/storage/index.ts'
import { artifactFile, DELETED_ARTIFACTS_DIR, sidecarOf } from './paths.ts'

/**
 * Moves an artifact and its sidecar aside, until the user empties that folder. Any other path is left alone. Without
 * patience, it fails at once if another program has the file open.
 */
export function moveArtifactToDeleted(path: string, isPatient = true): void {
  const file = artifactFile(path)
  if (!file) return
  mkdirSync(DELETED_ARTIFACTS_DIR, { recursive: true })
  const destination = resolveNonColliding(DELETED_ARTIFACTS_DIR, basename(file))
  const move = () => renameSync(file, destination)
  if (isPatient) patiently(move)
  else move()
  const sidecar = sidecarOf(file)
  if (existsSync(sidecar)) patiently(() => renameSync(sidecar, sidecarOf(destination)))
}

/** A free path in the folder: the name itself, or with "-1", "-2" before its extension. */
export function resolveNonColliding(folder: string, fileName: string): string {
  const { name, ext } = parse(fileName)
  let path = join(folder, fileName)
  for (let count = 1; existsSync(path); count++) path = join(folder, `${name}-${count}${ext}`)
  return path
}

/** Deletes for good what was moved aside. Answers the number of artifacts. */
export function emptyDeletedArtifacts(): number {
  if (!existsSync(DELETED_ARTIFACTS_DIR)) return 0
  const artifacts = readdirSync(DELETED_ARTIFACTS_DIR).filter(name => !name.endsWith('.json'))
  patiently(() => rmSync(DELETED_ARTIFACTS_DIR, { recursive: true }))
  return artifacts.length
}
