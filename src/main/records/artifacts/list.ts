import { readFileSync, type Stats, statSync } from 'node:fs'
import { extname, join } from 'node:path'
import { z } from 'zod'
import type { ArtifactSummary, ScopedArtifactSummary } from '../../../contract/index.ts'
import { titleOf } from '../../../contract/naming.ts'
import { db, firstBytes, soundJson } from '../../frame/storage/index.ts'
import { mimeTypeForExtension } from '../workspaceFiles/index.ts'
import { extractTaskText, parseFrontmatter } from './markdown.ts'
import {
  ARTIFACTS_DIR,
  entriesIn,
  isStamped,
  resolveArtifactScopeDir,
  sidecarOf,
  withFolders,
} from './paths.ts'

type Kind = 'text' | 'image' | 'audio' | 'video' | 'other'
const KINDS: readonly string[] = ['text', 'image', 'audio', 'video'] satisfies Kind[]

const MOST = 50

/** How much of a file is read for a list. What a list shows is at the file's beginning. */
const HEAD_BYTES = 8192

const Sidecar = z
  .object({ agentName: z.string(), agentId: z.string(), taskText: z.string(), createdAt: z.string() })
  .partial()

/** The texts of all tasks, the newest first. */
export function listArtifacts(limit = MOST): ArtifactSummary[] {
  return newest(filesIn(ARTIFACTS_DIR, limit, name => name.endsWith('.md')).map(textSummary), limit)
}

/** The artifacts of a project, or those of no project, the newest first. */
export const listArtifactsScoped = (projectId?: string | null, limit = MOST): ScopedArtifactSummary[] =>
  newest(summariesIn(resolveArtifactScopeDir(projectId), limit), limit)

/** The artifacts of all projects, also of projects that are gone, the newest first. */
export function listAllArtifacts(limit = MOST): ScopedArtifactSummary[] {
  return named(
    newest(
      withFolders(ARTIFACTS_DIR).flatMap(folder => summariesIn(folder, limit)),
      limit,
    ),
  )
}

/** Names results of workflow steps after the step. Their files begin with what other steps have handed over. */
function named(results: readonly ScopedArtifactSummary[]): ScopedArtifactSummary[] {
  const steps = db.all<{ path: string; text: string; meta: string }>(
    `SELECT artifact_path AS path, substr(text, 1, 2000) AS text, ${soundJson('meta')} AS meta FROM tasks
     WHERE workflow_run_id IS NOT NULL AND artifact_path IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(results.map(({ filePath }) => filePath))],
  )
  const titles = new Map(
    steps.map(({ path, text, meta }) => [path, titleOf({ text, meta: JSON.parse(meta) })]),
  )
  return results.map(result => ({ ...result, taskText: titles.get(result.filePath) ?? result.taskText }))
}

/** Files' summaries as they were last read, by path. Long lists are asked for again and again. */
const known = new Map<string, { readonly file: File; readonly summary: ScopedArtifactSummary }>()

const summariesIn = (folder: string, limit: number, kinds = KINDS) =>
  filesIn(folder, limit, name => kinds.includes(classifyArtifactKind(name))).map(file => {
    const last = known.get(file.path)
    if (last?.file.size === file.size && last.file.mtime.getTime() === file.mtime.getTime())
      return last.summary
    const summary = scopedSummary(file)
    known.set(file.path, { file, summary })
    return summary
  })

function scopedSummary(file: File): ScopedArtifactSummary {
  const kind = classifyArtifactKind(file.name)
  return {
    ...(kind === 'text' ? textSummary(file) : mediaSummary(file)),
    taskId: '',
    isImage: kind === 'image',
    isAudio: kind === 'audio',
    isVideo: kind === 'video',
  }
}

/** All pictures of a project, or those of no project, the newest first. */
export const listPictures = (projectId?: string | null): ArtifactSummary[] =>
  named(newest(summariesIn(resolveArtifactScopeDir(projectId), Infinity, ['image']), Infinity))

/** The agent who has made a picture, by its path; nothing if nobody knows. */
export const authorOfPicture = (path: string): string | undefined => readSidecar({ path }).agentId

export function classifyArtifactKind(fileName: string): Kind {
  const [type = ''] = mimeTypeForExtension(extname(fileName)).split('/')
  return KINDS.includes(type) ? (type as Kind) : 'other'
}

interface File extends Pick<Stats, 'size' | 'mtime'> {
  readonly name: string
  readonly path: string
}

/**
 * The files that can be among the newest. The names of stored results begin with their time, so most needn't be opened.
 */
function filesIn(folder: string, limit: number, isWanted: (name: string) => boolean): File[] {
  const names = entriesIn(folder)
    .filter(entry => entry.isFile() && isWanted(entry.name))
    .map(({ name }) => name)
  const dated = names.filter(isStamped).sort()
  const others = names.filter(name => !isStamped(name))
  return [...dated.reverse().slice(0, limit), ...others].flatMap(name => {
    const path = join(folder, name)
    const stats = statSync(path, { throwIfNoEntry: false })
    return stats ? { name, path, size: stats.size, mtime: stats.mtime } : []
  })
}

function textSummary(file: File): ArtifactSummary {
  const text = firstBytes(file.path, HEAD_BYTES).toString()
  const { agent, agentId, createdAt, taskId } = parseFrontmatter(text)
  return summary(file, { agentName: agent, agentId, taskText: extractTaskText(text), createdAt, taskId })
}

function mediaSummary(file: File): ArtifactSummary {
  return summary(file, { taskText: file.name, ...readSidecar(file) })
}

function summary({ name, path, size, mtime }: File, known: Partial<ArtifactSummary>): ArtifactSummary {
  return {
    filename: name,
    filePath: path,
    agentName: known.agentName ?? 'Unknown',
    agentId: known.agentId,
    taskText: known.taskText ?? '',
    createdAt: known.createdAt ?? mtime.toISOString(),
    sizeBytes: size,
    taskId: known.taskId ?? '',
  }
}

/** What the file beside a media file says about it; nothing if it is damaged. */
function readSidecar({ path }: Pick<File, 'path'>): z.infer<typeof Sidecar> {
  try {
    return Sidecar.parse(JSON.parse(readFileSync(sidecarOf(path), 'utf8')))
  } catch {
    return {}
  }
}

function newest<Summary extends ArtifactSummary>(summaries: Summary[], limit: number): Summary[] {
  return summaries.sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1)).slice(0, limit)
}
