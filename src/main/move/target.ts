/*
 * Checks whether the workspace can move to another folder, without moving it. The cheap path
 * checks come first, then a trial write, and only then is the workspace measured and compared with
 * the free space. A refusal ends the check with ok: false and an error, while warnings are
 * collected and leave the move open.
 */
import { existsSync, readdirSync, statfsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, resolve, sep } from 'node:path'
import { fmtBytes, type MigrationPreFlight } from '../../contract/workspace.ts'
import { forUser } from '../errors/index.ts'
import { draftOf, workOnFiles } from '../fileWork/index.ts'
import { realPath, WORKSPACE_DIR } from '../storage/index.ts'

/** Why the workspace can't move there, if it can't. Links are followed: deleting the old folder mustn't delete both. */
export function refusalOf(target: string): string | undefined {
  // Most disks don't tell letter case apart.
  const [old, next] = [WORKSPACE_DIR, target].map(path => join(realPath(path), sep).toLowerCase()) as [
    string,
    string,
  ]
  if (next === old) return 'Target path is the same as the current workspace.'
  // Both paths end in a separator, so a sibling with a longer name isn't taken for a subfolder:
  // '/data/work2/' doesn't start with '/data/work/'.
  if (next.startsWith(old)) return 'Target path cannot be inside the current workspace.'
  if (old.startsWith(next)) return 'Current workspace cannot be inside the target path.'
  if (existsSync(target) && readdirSync(target).length > 0) {
    return `Target path already exists and is not empty: ${target}`
  }
}

/** What the user should know before they move the workspace. */
export async function migratePreFlight(newPath: string): Promise<MigrationPreFlight> {
  const target = resolve(newPath)
  const warnings: string[] = []
  const refused = (error: string) =>
    ({ ok: false, warnings, error, currentPath: WORKSPACE_DIR, newPath, estimatedBytes: 0 }) as const
  const refusal = refusalOf(target)
  if (refusal) return refused(refusal)
  if (existsSync(target)) {
    warnings.push(
      'Target directory already exists but is empty — it will be used as the migration destination.',
    )
  }
  try {
    // The trial folder is deleted afterwards, so it must not be the target itself, which may be an
    // empty folder that already exists.
    await tryToWrite(draftOf(target))
  } catch (error) {
    return refused(`Cannot write to target path: ${forUser(error, 'workspace:migratePreFlight')}`)
  }
  const estimatedBytes = await workOnFiles('measure', WORKSPACE_DIR)
  // A fifth is added as headroom: a workspace of 10 GB asks for 12 GB. Falling short only warns.
  const needed = estimatedBytes * 1.2
  // The parent is asked, since the target may not exist yet and statfsSync throws for a missing
  // path.
  const free = freeSpace(dirname(target))
  if (free < needed) {
    warnings.push(`Low disk space: need ~${fmtBytes(needed)}, available ~${fmtBytes(free)}.`)
  }
  return { ok: true, warnings, currentPath: WORKSPACE_DIR, newPath: target, estimatedBytes }
}

/** Leaves nothing, whether the user moves the workspace there or not. */
async function tryToWrite(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true })
    await writeFile(join(folder, '.duvevov-write-test'), 'ok')
  } finally {
    // Runs after a failed write, too. With force, a folder that was never created is no error, so
    // the caller sees the original failure.
    await rm(folder, { recursive: true, force: true })
  }
}

function freeSpace(folder: string): number {
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize
}
