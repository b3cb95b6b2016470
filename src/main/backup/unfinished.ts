import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { draftOf } from '../fileWork/index.ts'
import { getAppPref, setAppPref } from '../storage/index.ts'

const PREF = 'unfinished_files'

const listed = (): string[] => JSON.parse(getAppPref(PREF) ?? '[]')
const without = (path: string) => listed().filter(other => other !== path)

/** Writes a draft. If the application is killed meanwhile or the drive pulled out, a later start removes it. */
export async function writeDraft<T>(path: string, write: (draft: string) => Promise<T>): Promise<T> {
  const draft = draftOf(path)
  setAppPref(PREF, JSON.stringify([...without(draft), draft]))
  const result = await write(draft)
  setAppPref(PREF, JSON.stringify(without(draft)))
  return result
}

/** At each start. One on a drive that isn't connected waits for another. */
export function removeUnfinished(): void {
  for (const draft of listed().filter(path => existsSync(dirname(path)))) {
    rm(draft, { recursive: true, force: true, maxRetries: 3 })
      .then(() => setAppPref(PREF, JSON.stringify(without(draft))))
      .catch(error => console.warn(`[Backup] ${draft} could not be removed:`, error))
  }
}
