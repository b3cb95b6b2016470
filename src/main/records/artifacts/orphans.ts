import { existsSync } from 'node:fs'
import { basename, sep, win32 } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { addEvent } from '../../frame/events/index.ts'
import { DEFAULT_WS_ID, db, getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { moveArtifactToDeleted } from './deleted.ts'
import { ARTIFACTS_DIR, DELETED_ARTIFACTS_DIR, entriesIn, isOurs, stampOf, withFolders } from './paths.ts'
import { isWrittenNow } from './write.ts'

/** The names of results that the database doesn't know. */
const UNKNOWN_RESULTS = 'unknown_results'

/** When the newest task was made before this start. It is kept until the results have been tidied. */
const KNOWN_UNTIL = 'results_known_until'

/** How many files are looked up before others are answered. */
const PIECE = 500

/**
 * Notes up to when the database can know results. This has to be done before there are new tasks; if the last run had no
 * time to tidy, its note still holds.
 */
export function noteNewestTask(): void {
  if (getAppPref(KNOWN_UNTIL) !== null) return
  const newest = db.get<{ time: string | null }>('SELECT max(created_at) AS time FROM tasks')
  setAppPref(KNOWN_UNTIL, stampOf(newest?.time ?? ''))
}

/** Moves results aside to which no task refers any more. With years of them this takes a while, so no window waits for it. */
export async function tidyArtifacts(): Promise<void> {
  const end = getAppPref(KNOWN_UNTIL)
  if (end === null) return
  const count = await moveOrphans(end)
  db.run('DELETE FROM app_prefs WHERE key = ?', [KNOWN_UNTIL])
  if (count === 0) return
  console.log(`[App] Migrated ${count} orphaned artifact(s) to DeletedArtifacts/`)
  addEvent({
    workspaceId: DEFAULT_WS_ID,
    type: 'ArtifactsMoved',
    payload: { files: `${count} file${count > 1 ? 's' : ''}`, folder: DELETED_ARTIFACTS_DIR },
  })
}

async function moveOrphans(end: string): Promise<number> {
  const unused = await unusedResults()
  if (unused.length === 0) return 0
  const names = unused.map(path => basename(path))
  const unknown = unknownResults(names, end)
  let count = 0
  for (const [index, path] of unused.entries()) {
    if (index % PIECE === PIECE - 1) await setImmediate()
    if (!unknown.has(basename(path)) && existsSync(path) && isMovedAside(path)) count++
  }
  return count
}

/**
 * The results that no task has made, wherever the user has sorted them to. A task may still be about to name one that was
 * written since the start.
 */
async function unusedResults(): Promise<string[]> {
  const unused: string[] = []
  for (const folder of withFolders(ARTIFACTS_DIR)) {
    const entries = entriesIn(folder)
    for (let from = 0; from < entries.length; from += PIECE) {
      const paths = entries
        .slice(from, from + PIECE)
        .filter(entry => isOurs(entry.name) && !entry.isDirectory())
        .map(({ name }) => `${folder}${sep}${name}`)
      const unnamed = db.all<{ path: string }>(
        `SELECT value AS path FROM json_each(?)
         WHERE NOT EXISTS (SELECT 1 FROM tasks WHERE artifact_path = value)`,
        [JSON.stringify(paths)],
      )
      unused.push(...unnamed.map(({ path }) => path).filter(path => !isWrittenNow(path)))
      await setImmediate()
    }
  }
  if (unused.length === 0) return unused
  const made = await pathsOfResults()
  await followResults(unused, made)
  return unused.filter(path => !made.has(basename(path)))
}

/** Has tasks name a result where the user has put it, so that a picture is still shown with its task. */
async function followResults(found: readonly string[], made: ReadonlyMap<string, string>): Promise<void> {
  for (let from = 0; from < found.length; from += PIECE) {
    db.transaction(() => {
      for (const path of found.slice(from, from + PIECE)) {
        const former = made.get(basename(path))
        if (former === undefined || existsSync(former)) continue
        db.run('UPDATE tasks SET artifact_path = ? WHERE artifact_path = ?', [path, former])
      }
    })
    await setImmediate()
  }
}

/** The path of each task's result, by its name. Another system may have written it, with its own separators. */
async function pathsOfResults(): Promise<ReadonlyMap<string, string>> {
  const made = new Map<string, string>()
  let last: string | undefined = ''
  while (last !== undefined) {
    const paths: readonly { path: string }[] = db.all(
      'SELECT artifact_path AS path FROM tasks WHERE artifact_path > ? ORDER BY artifact_path LIMIT ?',
      [last, PIECE],
    )
    for (const { path } of paths) made.set(win32.basename(path), path)
    last = paths.at(-1)?.path
    await setImmediate()
  }
  return made
}

/**
 * Results that are newer than every task. An older copy of the database was put back then, and they may be all that is
 * left of the work since. Their names are kept, or they would count as orphans as soon as there is a new task.
 */
function unknownResults(names: readonly string[], end: string): ReadonlySet<string> {
  const remembered = new Set<string>(JSON.parse(getAppPref(UNKNOWN_RESULTS) ?? '[]'))
  const unknown = names.filter(name => remembered.has(name) || name > end)
  setAppPref(UNKNOWN_RESULTS, JSON.stringify(unknown))
  return new Set(unknown)
}

/** Whether the file was moved. One that can't be moved stays until the next start. */
function isMovedAside(path: string): boolean {
  try {
    moveArtifactToDeleted(path)
    return true
  } catch {
    return false
  }
}
