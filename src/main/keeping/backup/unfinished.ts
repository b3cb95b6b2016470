import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ExplainedError } from '../../frame/errors/index.ts'
import { draftOf } from '../../frame/fileWork/index.ts'
import { getAppPref, setAppPref, withPatience, writeWhenRoom } from '../../frame/storage/index.ts'

const PREF = 'unfinished_files'

const listed = (): string[] => JSON.parse(getAppPref(PREF) ?? '[]')

/**
 * Notes whether a draft is unfinished. If the workspace's disk is full the note waits, since the backup may go to
 * another disk.
 */
function list(draft: string, isUnfinished: boolean): void {
  writeWhenRoom(`whether ${draft} is unfinished`, () => {
    const others = listed().filter(path => path !== draft)
    setAppPref(PREF, JSON.stringify(isUnfinished ? [...others, draft] : others))
  })
}

/**
 * Removes an unfinished draft, and answers the path where the next one can be written. Fails if something else lies
 * there.
 */
export async function clearDraft(path: string): Promise<string> {
  const draft = draftOf(path)
  if (existsSync(draft)) {
    if (!listed().includes(draft)) {
      throw new ExplainedError(`There is something else called ${draft}. Rename it, or choose another place.`)
    }
    await withPatience(() => rm(draft, { recursive: true, force: true, maxRetries: 3 }))
  }
  return draft
}

/** Writes a draft. If the application is killed meanwhile or the drive pulled out, a later start removes it. */
export async function writeDraft<T>(path: string, write: (draft: string) => Promise<T>): Promise<T> {
  const draft = await clearDraft(path)
  list(draft, true)
  const result = await write(draft)
  list(draft, false)
  return result
}

/** Removes unfinished drafts at each start. If one is on a drive that isn't connected, a later start removes it. */
export function removeUnfinished(): void {
  for (const draft of listed().filter(path => existsSync(dirname(path)))) {
    withPatience(() => rm(draft, { recursive: true, force: true, maxRetries: 3 }))
      .then(() => list(draft, false))
      .catch(error => console.warn(`[Backup] ${draft} could not be removed:`, error))
  }
}
