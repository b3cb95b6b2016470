import { writeFileSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { getControlConfig } from '../../frame/settings/index.ts'
import { db, makeFolder, withPatience } from '../../frame/storage/index.ts'
import { getRecordingSession, RECORDINGS_DIR, writeRecordingSession } from '../singleActions/index.ts'

/** A folder for each task. */
const CU_SHOTS_DIR = join(RECORDINGS_DIR, 'cu')

/** Keeps what the model saw in one iteration, or with a moment what happened after that. Answers the file's path. */
export function saveScreenshot(
  taskId: string,
  iterationN: number,
  screenshotB64: string,
  moment?: number,
): string {
  const folder = join(CU_SHOTS_DIR, taskId)
  for (const each of [RECORDINGS_DIR, CU_SHOTS_DIR, folder]) makeFolder(each)
  const name = `iter-${String(iterationN).padStart(3, '0')}${moment ? `_${moment}` : ''}.png`
  const path = join(folder, name)
  writeFileSync(path, Buffer.from(screenshotB64, 'base64'))
  return path
}

/** Once a task has ended, its screenshots become a recording, or go: as the user has chosen. */
export async function settleRecording(taskId: string): Promise<void> {
  const folder = join(CU_SHOTS_DIR, taskId)
  try {
    const names = await readdir(folder).catch(() => [])
    const times = db.get<{ startedAt: string; endedAt: string }>(
      'SELECT created_at AS startedAt, ended_at AS endedAt FROM computer_use_tasks WHERE id = ?',
      [taskId],
    )
    if (times && names.length > 0 && getControlConfig().recordingMode !== 'off') {
      const screenshots = names.toSorted().map(name => join(folder, name))
      writeRecordingSession({ sessionId: taskId, ...times, screenshots })
      return
    }
    await withPatience(() => rm(folder, { recursive: true, force: true }))
    db.run('UPDATE computer_use_iterations SET screenshot_path = NULL WHERE task_id = ?', [taskId])
  } catch (error) {
    console.warn(`[CU:store] The screenshots of task ${taskId} stay until the next start:`, error)
  }
}

/** At the start: settles the screenshots that an earlier process has left. */
export async function settleRecordings(): Promise<void> {
  for (const taskId of await readdir(CU_SHOTS_DIR).catch(() => [])) {
    if (!(await getRecordingSession(taskId))) await settleRecording(taskId)
  }
}
