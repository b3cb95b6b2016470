import type { Agent } from '../../../contract/index.ts'
import { requestOf } from '../../../contract/tasks.ts'
import { messageOf } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID, getAppPref, oneLine, setAppPref } from '../../frame/storage/index.ts'
import { firstWords } from '../../frame/text/index.ts'
import { appendToAgentFile, listAgents } from '../../records/agents/index.ts'
import { getTask, ownWordsIn } from '../../records/tasks/index.ts'
import { type AgentOutcome, listAgentOutcomes } from '../../records/trust/index.ts'

/**
 * How many mistakes are noted in one pass. The others wait for the next one, since agents read all of Learn.md before
 * each task.
 */
const MAX_ENTRIES_PER_TICK = 10
const NOT_YET_RESOLVED = 'not yet resolved'

/** Notes in each agent's Learn.md what has gone wrong since the last pass. */
export function runHrLearnPass(): void {
  forEachAgent('Learn pass', learn)
}

/** Does something for each agent. If it fails for one, the others still get their turn. */
export function forEachAgent(pass: string, act: (agent: Agent) => void): void {
  for (const agent of listAgents(DEFAULT_WS_ID)) {
    try {
      act(agent)
    } catch (error) {
      console.warn(`[HrAgent] ${pass} failed for ${agent.name}: ${messageOf(error)}`)
    }
  }
}

export const isMistake = ({ outcome }: AgentOutcome): boolean => outcome !== 'approved'

/** Notes an agent's new mistakes. The first pass notes none, since older ones may long be settled. */
function learn({ id, name }: Agent): void {
  const marker = `hr_last_outcome_id:${id}`
  const last = getAppPref(marker)
  const outcomes = listAgentOutcomes(id, last ?? '')
  const newest = outcomes.at(-1)
  if (!newest) return
  if (!last) {
    setAppPref(marker, newest.id)
    console.log(
      `[HrAgent] Learn pass: seeded marker for ${name} at ${outcomes.length} existing outcome(s) — not backfilling`,
    )
    return
  }
  const mistakes = outcomes.filter(outcome => isMistake(outcome) && !isNoted(outcome))
  const written = mistakes.slice(0, MAX_ENTRIES_PER_TICK)
  for (const mistake of written) appendToAgentFile(id, 'Learn.md', formatLearnEntry(mistake))
  setAppPref(marker, (written.length < MAX_ENTRIES_PER_TICK ? newest : (written.at(-1) ?? newest)).id)
  if (written.length > 0) {
    console.log(`[HrAgent] Learn pass: wrote ${written.length} entr(ies) to ${name}'s Learn.md`)
  }
}

/** Whether a mistake is in Learn.md already. What the user flags is noted there at once. */
const isNoted = ({ taskId }: AgentOutcome) => taskId !== null && Boolean(getTask(taskId)?.flagged)

function formatLearnEntry({ taskId, outcome, rejectionCategory, taskText, note }: AgentOutcome): string {
  const task = getTask(taskId ?? '')
  // Its agent, which can be the chief, takes the entry for the user's own words.
  const asked = task ? ownWordsIn(requestOf(task)) : (taskText ?? '')
  return [
    '---',
    `Date: ${new Date().toISOString()}`,
    'Recorded by: HR',
    `Signal: ${outcome === 'revised' ? 'task_revised' : `task_rejected (${rejectionCategory ?? 'uncategorised'})`}`,
    `What went wrong: ${firstWords(asked, 200) || '(task text not recorded)'}`,
    `Resolution: ${oneLine(note?.trim() || NOT_YET_RESOLVED)}`,
  ].join('\n')
}
