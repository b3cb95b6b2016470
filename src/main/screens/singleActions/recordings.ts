import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { RecordingSession } from '../../../contract/index.ts'
import { getControlConfig } from '../../frame/settings/index.ts'
import {
  isPlainName,
  realPathInside,
  replaceFile,
  WORKSPACE_PATH,
  withPatience,
} from '../../frame/storage/index.ts'

/** The folder has a file for each session. Its pictures lie anywhere below. */
const FOLDER = 'control-recordings'
export const RECORDINGS_DIR = join(WORKSPACE_PATH, FOLDER)
const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

const fileOf = (sessionId: string) => join(RECORDINGS_DIR, `${sessionId}.json`)

async function read(sessionId: string): Promise<Partial<RecordingSession> | null> {
  if (!isPlainName(sessionId)) return null
  return readFile(fileOf(sessionId), 'utf8')
    .then(JSON.parse)
    .catch(() => null)
}

export async function getRecordingSession(sessionId: string): Promise<RecordingSession | null> {
  const session = await read(sessionId)
  if (!session) return null
  const { startedAt = '', screenshots = [] } = session
  return { ...session, sessionId, startedAt, screenshots: screenshots.map(placeHere) }
}

export const writeRecordingSession = (session: RecordingSession): void =>
  replaceFile(fileOf(session.sessionId), JSON.stringify(session))

/** A picture's present path. The workspace may have moved since it was taken. */
function placeHere(path: string): string {
  const steps = path.split(/[\\/]/)
  const at = steps.lastIndexOf(FOLDER)
  return at < 0 ? path : join(RECORDINGS_DIR, ...steps.slice(at + 1))
}

async function sessionIds(): Promise<string[]> {
  const names = await readdir(RECORDINGS_DIR).catch(() => [])
  return names.filter(name => name.endsWith('.json')).map(name => name.slice(0, -'.json'.length))
}

/** All recorded sessions, the newest first. Those that can't be read are left out. */
export async function listRecordingSessions(): Promise<RecordingSession[]> {
  const sessions = await Promise.all((await sessionIds()).map(getRecordingSession))
  return sessions
    .filter(session => session !== null)
    .toSorted((one, other) => other.startedAt.localeCompare(one.startedAt))
}

/** Deletes sessions and their pictures, but only pictures in the folder of recordings. */
export async function deleteRecordings(ids: readonly string[]): Promise<void> {
  for (const id of ids) {
    const session = await getRecordingSession(id)
    if (!session) continue
    for (const picture of session.screenshots) {
      if (realPathInside(RECORDINGS_DIR, picture)) await withPatience(() => rm(picture, { force: true }))
    }
    await withPatience(() => rm(fileOf(id), { force: true }))
  }
}

/** Deletes recordings that are older than the user wants to keep. A session that can't be read stays. */
export async function purgeExpiredRecordings(): Promise<void> {
  const oldest = Date.now() - getControlConfig().retentionDays * DAY_MS
  for (const id of await sessionIds()) {
    const { startedAt = '', screenshots } = (await read(id)) ?? {}
    if (!Array.isArray(screenshots) || !(Date.parse(startedAt) < oldest)) continue
    await deleteRecordings([id]).catch(error => console.warn(`[Control] Recording ${id} stays:`, error))
  }
}

/** Deletes expired recordings now, and then every hour. */
export function keepPurgingRecordings(): void {
  void purgeExpiredRecordings()
  setInterval(purgeExpiredRecordings, HOUR_MS).unref()
}
