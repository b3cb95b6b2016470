import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { makeFolder, replaceFile } from '../../frame/storage/index.ts'
import { markdownArtifact } from './markdown.ts'
import { ARTIFACTS_DIR, resolveArtifactScopeDir, sidecarOf, stampOf } from './paths.ts'

/** Where a result comes from. */
export interface ArtifactMeta {
  readonly taskId: string
  readonly agentName: string
  readonly agentId: string
  readonly taskText: string
  /** A provider's name, a media vendor's id, or "platform:" and the id of the connected service. */
  readonly provider: string
  readonly model: string
  readonly createdAt: string
}

export interface MediaArtifactMeta extends ArtifactMeta {
  /** The file's extension, without a dot. */
  readonly extension: string
}

const written = new Set<string>()

/** Whether a result was written since the start. Its task may name the file only later, for example on a full disk. */
export const isWrittenNow = (path: string): boolean => written.has(path)

/** Writes a result and answers the file's path. The task has to keep that, or the next start moves the file aside. */
export function writeArtifact(meta: ArtifactMeta, result: string): string {
  const path = freshPath(ARTIFACTS_DIR, meta, 'md')
  replaceFile(path, markdownArtifact(meta, result))
  return path
}

/** As `writeArtifact`, for a picture, a sound or a video. What is known of it lies in a file beside it. */
export function writeBinaryArtifact(
  meta: MediaArtifactMeta,
  bytes: Uint8Array,
  projectId?: string | null,
): string {
  const { taskId, agentName, agentId, taskText, provider, model, createdAt, extension } = meta
  const path = freshPath(resolveArtifactScopeDir(projectId), meta, extension)
  const known = { taskId, agentName, agentId, taskText, provider, model, createdAt, extension }
  replaceFile(path, bytes)
  replaceFile(sidecarOf(path), JSON.stringify(known, null, 2))
  return path
}

/**
 * The path of a new result. The task's id may come from a page, so only safe characters of it become a part of the
 * path.
 */
function freshPath(folder: string, { createdAt, agentName, taskId }: ArtifactMeta, extension: string) {
  const agent = agentName.toLowerCase().replace(/[^a-z0-9]/g, '-')
  const task = taskId.slice(0, 8).replace(/[^\w-]/g, '-')
  makeFolder(ARTIFACTS_DIR)
  mkdirSync(folder, { recursive: true })
  const path = join(folder, `${stampOf(createdAt)}_${agent}_${task}.${extension}`)
  written.add(path)
  return path
}
