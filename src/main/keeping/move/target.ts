import { existsSync } from 'node:fs'
import { mkdir, rm, statfs, writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { fmtBytes, type MigrationPreFlight } from '../../../contract/workspace.ts'
import { forUser } from '../../frame/errors/index.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { isInside, WORKSPACE_DIR, withPatience } from '../../frame/storage/index.ts'
import { clearDraft } from '../backup/index.ts'
import { isEmptyFolder, refusalInside } from '../workspaces/index.ts'

/**
 * Why the workspace can't move to a folder, or undefined if it can. Links are followed, or deleting the old folder
 * could delete the new one.
 */
export function whyNotThere(newPath: string): string | undefined {
  if (!isAbsolute(newPath)) return 'The new place needs its whole path. Choose a folder.'
  const target = resolve(newPath)
  const [isBelow, isAbove] = [isInside(target, WORKSPACE_DIR), isInside(WORKSPACE_DIR, target)]
  if (isBelow && isAbove) return 'Target path is the same as the current workspace.'
  if (isBelow) return 'Target path cannot be inside the current workspace.'
  if (isAbove) return 'Current workspace cannot be inside the target path.'
  if (existsSync(target) && !isEmptyFolder(target)) {
    return `Target path already exists and is not empty: ${target}`
  }
  return refusalInside(target)
}

/** What the user should know before they move the workspace. */
export async function migratePreFlight(newPath: string): Promise<MigrationPreFlight> {
  const target = resolve(newPath)
  const warnings: string[] = []
  const refused = (error: string) =>
    ({ ok: false, warnings, error, currentPath: WORKSPACE_DIR, newPath, estimatedBytes: 0 }) as const
  const refusal = whyNotThere(newPath)
  if (refusal) return refused(refusal)
  if (existsSync(target)) {
    warnings.push(
      'Target directory already exists but is empty — it will be used as the migration destination.',
    )
  }
  try {
    await tryToWrite(target)
  } catch (error) {
    return refused(`Cannot write to target path: ${forUser(error, 'workspace:migratePreFlight')}`)
  }
  const estimatedBytes = await workOnFiles('measure', WORKSPACE_DIR)
  const needed = estimatedBytes * 1.2
  const { bavail, bsize } = await statfs(dirname(target))
  const free = bavail * bsize
  if (free < needed) {
    warnings.push(`Low disk space: need ~${fmtBytes(needed)}, available ~${fmtBytes(free)}.`)
  }
  return { ok: true, warnings, currentPath: WORKSPACE_DIR, newPath: target, estimatedBytes }
}

/** Tries whether the new place can be written, and removes what it has written. */
async function tryToWrite(target: string): Promise<void> {
  const draft = await clearDraft(target)
  try {
    // This is skipped if the folder is there: on Windows, `mkdir` fails for a drive even then.
    if (!existsSync(dirname(draft))) await mkdir(dirname(draft), { recursive: true })
    // Made by itself, or a drive that can't be written would look like one that isn't there.
    await mkdir(draft)
    await writeFile(join(draft, '.duvevov-write-test'), 'ok')
  } finally {
    await withPatience(() => rm(draft, { recursive: true, force: true }))
  }
}
