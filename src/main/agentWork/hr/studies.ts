import { getHrConfig } from '../../frame/settings/index.ts'
import { db, getAppPref, setAppPref, soundJson } from '../../frame/storage/index.ts'
import { readAgentFileIfThere, taskInLog, writeAgentFile } from '../../records/agents/index.ts'

const DONE = 'hr_log_without_studies'
const META = soundJson('meta')

/**
 * Removes from the HR agent's log what earlier versions noted there of others' studies. Models read the log that may know
 * nothing of these agents' work.
 */
export function forgetStudies(): void {
  const { agentId } = getHrConfig()
  if (!agentId || getAppPref(DONE)) return
  const studies = db
    .all<{ readonly request: string }>(
      `SELECT COALESCE(${META} ->> '$.step.request', text) AS request FROM tasks
       WHERE agent_id = ? AND ${META} ->> '$.step.study.learner' <> agent_name`,
      [agentId],
    )
    .map(({ request }) => taskInLog(request))
  const log = readAgentFileIfThere(agentId, 'Memory.md')
  const entries = log.split(/^(?=---\r?$)/m)
  const kept = entries.filter(entry => !studies.some(study => entry.includes(study)))
  if (kept.length < entries.length) writeAgentFile(agentId, 'Memory.md', kept.join(''))
  setAppPref(DONE, '1')
}
