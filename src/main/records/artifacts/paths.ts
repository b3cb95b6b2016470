import { type Dirent, lstatSync, readdirSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { WORKSPACE_PATH } from '../../frame/storage/index.ts'
import { getProject } from '../organisation/index.ts'

export const ARTIFACTS_DIR = join(WORKSPACE_PATH, 'artifacts')
export const DELETED_ARTIFACTS_DIR = join(WORKSPACE_PATH, 'deleted-artifacts')

/** The folder for a project's pictures, speech and videos. Those without a project lie beside all tasks' texts. */
export function resolveArtifactScopeDir(projectId?: string | null): string {
  const project = projectId ? getProject(projectId) : null
  if (!project) return ARTIFACTS_DIR
  const { id, clientId } = project
  return clientId ? join(ARTIFACTS_DIR, 'clients', clientId, id) : join(ARTIFACTS_DIR, 'personal', id)
}

/** A stored result's name begins with its time. */
export const stampOf = (time: string): string => time.replace(/[:.]/g, '-').slice(0, 19)
export const isStamped = (name: string): boolean => /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d_/.test(name)

const OURS = /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d_[a-z0-9-]*_[\w-]{1,8}\.(md|png|mp3|mp4)$/

/** Whether a file is called as we call results. What users save beside them has other names, or another ending. */
export const isOurs = (name: string): boolean => OURS.test(name)

/** The file beside a media file that says what is known of it. */
export const sidecarOf = (file: string): string => `${file}.json`

/**
 * The file that a task names as its artifact, or null when there is none at this path. The path may come from a page:
 * only a file that really lies below the artifacts folder is one, whatever links lead there.
 */
export function artifactFile(path: string): string | null {
  if (!path || path.includes('\0')) return null
  const found = lstatSync(path, { throwIfNoEntry: false })
  if (!found || found.isDirectory()) return null
  const absolute = resolve(path)
  const file = join(realpathSync.native(dirname(absolute)), basename(absolute))
  return file.startsWith(realpathSync.native(ARTIFACTS_DIR) + sep) ? absolute : null
}

/** The longest time between two changes that some file systems store as one. */
const SAME_TIME_MS = 2000

/** Drives such as USB sticks may keep a folder's time as it is, so it is read again after this long in any case. */
const KEPT_MS = 60_000

interface Listed {
  readonly time: number
  readonly readAt: number
  readonly entries: readonly Dirent[]
}

const listed = new Map<string, Listed>()

/**
 * What lies in a folder; nothing if it is missing. A folder's own time changes when something comes or goes, so one with
 * years of results isn't read each time. Until it is read again, the answer is the same array.
 */
export function entriesIn(folder: string): readonly Dirent[] {
  const time = statSync(folder, { throwIfNoEntry: false })?.mtimeMs
  if (time === undefined) return []
  const now = Date.now()
  const last = listed.get(folder)
  if (last?.time === time && Math.abs(now - last.readAt) < KEPT_MS) return last.entries
  const entries = readdirSync(folder, { withFileTypes: true })
  if (now - time > SAME_TIME_MS) listed.set(folder, { time, readAt: now, entries })
  return entries
}

/** A folder and all those below it. */
export const withFolders = (folder: string): string[] => [
  folder,
  ...entriesIn(folder)
    .filter(entry => entry.isDirectory())
    .flatMap(({ name }) => withFolders(join(folder, name))),
]
