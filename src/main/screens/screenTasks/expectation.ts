/*
 * Judges the end of a task by a file on the disk: it must exist, and for 'modified-after-start' it
 * must also have been written since the start. Failures come back as results with a code.
 */
import { existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { messageOf } from '../../frame/errors/index.ts'

interface ExpectationCheck {
  readonly pass: boolean
  readonly detail: string
  readonly resultCode: 'SATISFIED' | 'MISSING' | 'STALE' | 'STAT-ERROR'
}

/** Whether the file is there that proves a task done, and where wanted, whether it was written since the start. */
export function checkExpectation(named: string, type: string, taskStartedAt: number): ExpectationCheck {
  // A tilde counts only alone or before a slash or backslash: '~/a.txt' lies in the home
  // directory, '~bob/a.txt' stays as it is.
  const path = named.replace(/^~(?=$|[\\/])/, homedir())
  if (!existsSync(path)) {
    return { pass: false, detail: `path '${path}' does not exist`, resultCode: 'MISSING' }
  }
  if (type !== 'modified-after-start') {
    return { pass: true, detail: `path '${path}' exists`, resultCode: 'SATISFIED' }
  }
  // The file can vanish after existsSync has seen it; statSync then throws, which gives
  // STAT-ERROR.
  try {
    const { mtime } = statSync(path)
    const [written, started] = [mtime.toISOString(), new Date(taskStartedAt).toISOString()]
    return mtime.getTime() > taskStartedAt
      ? { pass: true, detail: `mtime ${written} is after task start ${started}`, resultCode: 'SATISFIED' }
      : {
          pass: false,
          detail: `mtime ${written} is NOT after task start ${started} — the save did not land`,
          resultCode: 'STALE',
        }
  } catch (error) {
    return { pass: false, detail: `stat failed: ${messageOf(error)}`, resultCode: 'STAT-ERROR' }
  }
}
