import { createHash } from 'node:crypto'
import type { Agent, AnomalyFlag } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { DEFAULT_WS_ID, db, getAppPref, setAppPref, soundJson } from '../../frame/storage/index.ts'
import { asOutsideText, firstPart, firstWords } from '../../frame/text/index.ts'
import { isUnanswered } from '../../models/asking/index.ts'
import { insertFinding } from '../../records/governance/index.ts'
import { insertAnomalyFlag } from '../../records/trust/index.ts'
import { askModel } from './ask.ts'
import { type Entry, entriesOf, entryContains, isFlagged } from './entries.ts'

/** How many tasks a model is shown, and how many entries it compares with them at once. */
const LISTED = 50
/** How many entries it compares if it can't hold more. */
const LISTED_SHORT = 20

interface ListedTask {
  readonly request: string
  readonly createdAt: string
  readonly endedAt: string
}

/**
 * Has the model look for entries that were made up, among those that no audit has seen yet. Entries without a time, or
 * from before the tasks that it is shown, can't be judged. `flags` are all there are, resolved ones too.
 */
export async function auditAgent(agent: Agent, flags: readonly AnomalyFlag[]): Promise<void> {
  const { id, name } = agent
  const tasks = tasksOf(id)
  const oldest = tasks.length < LISTED ? '' : (tasks.at(-1)?.createdAt ?? '')
  const since = Date.parse(oldest) || 0
  const [audited, unclear] = [`memory_audited:${id}`, `memory_unclear:${id}`]
  const seen = new Set(getAppPref(audited)?.split(' '))
  const dated = entriesOf(agent).filter(({ isDated }) => isDated)
  const fresh = dated
    .filter(entry => entry.at >= since && !seen.has(mark(entry)) && !isFlagged(entry, agent, flags))
    .slice(-LISTED)
  // Also those that are too old by now. Once the bin is emptied, the tasks that prove them are gone.
  const remember = (entries: readonly Entry[]) => setAppPref(audited, entries.map(mark).join(' '))
  if (fresh.length === 0) return remember(dated)

  const shorter = auditPrompt(name, fresh.slice(-LISTED_SHORT), tasks, 80)
  let refusal: unknown
  const answer = await askModel(auditPrompt(name, fresh, tasks), 1000, { agent }, shorter).catch(error => {
    if (!isUnanswered(error)) throw error
    refusal = error
    return ''
  })
  const found = anomaliesIn(answer)
  if (!found) {
    // Asked a second time about the same entries, it has judged them as well as it can.
    const [asked, now] = [getAppPref(unclear)?.split(' ') ?? [], fresh.map(mark)]
    setAppPref(unclear, now.join(' '))
    remember(dated.filter(entry => !now.includes(mark(entry)) || asked.includes(mark(entry))))
    if (now.every(each => asked.includes(each))) return
    if (refusal) throw refusal
    throw new ExplainedError(
      `The model didn't say whether there are anomalies, but: ${firstWords(answer, 200)}`,
    )
  }
  const anomalies = found.filter(({ entry }) => namesSome(fresh, entry))
  for (const { entry, reason } of anomalies) flag(agent, entry, reason)
  if (anomalies.length === 0) {
    console.log(`[AgentMemoryManager] No anomalies detected for agent ${name}`)
  }
  remember(dated)
}

/**
 * The tasks on which the agent has worked, the newest first. Deleted ones are included, since they were done all the
 * same. What others learn from it isn't in its log.
 */
const tasksOf = (agentId: string) =>
  db.all<ListedTask>(
    `SELECT COALESCE(${soundJson('meta')} ->> '$.step.request', text) AS request, created_at AS createdAt,
       COALESCE(completed_at, started_at) AS endedAt
     FROM tasks WHERE agent_id = ? AND started_at IS NOT NULL
       AND COALESCE(${soundJson('meta')} ->> '$.step.study.learner', agent_name) = agent_name
     ORDER BY created_at DESC, rowid DESC LIMIT ${LISTED}`,
    [agentId],
  )

const mark = ({ text }: Entry) => createHash('sha256').update(text).digest('base64url').slice(0, 12)

/**
 * Whether a text quotes some of the entries. Models also invent anomalies, or quote what all entries have in common.
 */
function namesSome(entries: readonly Entry[], text: string): boolean {
  const named = entries.filter(entry => entryContains(entry, text))
  return named.length > 0 && (named.length < entries.length || entries.length === 1)
}

/** Null if the answer doesn't say whether there are any. */
function anomaliesIn(answer: string): { entry: string; reason: string }[] | null {
  const lines = answer.split('\n').filter(line => line.startsWith('ANOMALY:'))
  if (lines.length === 0 && !/NO_ANOMALIES/i.test(answer)) return null
  return lines.flatMap(line => {
    const [entry = '', ...reason] = line.replace('ANOMALY:', '').trim().split(' | REASON: ')
    const bare = entry
      .trim()
      .replace(/^`+|`+$/g, '')
      .trim()
    return reason.length > 0 && bare ? { entry: bare, reason: reason.join(' | REASON: ').trim() } : []
  })
}

function flag({ id: agentId, name: agentName }: Agent, flaggedEntry: string, reason: string): void {
  db.transaction(() => {
    insertAnomalyFlag({ sourceAgentId: 'system', targetAgentId: agentId, flaggedEntry, reason })
    insertFinding({
      workspaceId: DEFAULT_WS_ID,
      producer: 'memory_manager',
      kind: 'anomaly_flag',
      title: `Anomaly detected in ${agentName}'s Memory.md`,
      contentStructured: { agentId, agentName, flaggedEntry, reason },
      contentMd: `**Agent:** ${agentName}\n\n**Flagged entry:** ${flaggedEntry}\n\n**Reason:** ${reason}`,
      immutable: false,
      status: 'open',
    })
  })
  console.log(
    `[AgentMemoryManager] Anomaly flag inserted for agent ${agentId}: ${firstPart(flaggedEntry, 80)}`,
  )
}

const auditPrompt = (
  name: string,
  entries: readonly Entry[],
  tasks: readonly ListedTask[],
  requestLength = 200,
) =>
  [
    "You are auditing an AI agent's Memory.md log for FABRICATED or IMPOSSIBLE entries.",
    '',
    `Agent: ${name}`,
    '',
    'Memory.md content:',
    asOutsideText(entries.map(({ text }) => text).join('\n---\n')),
    '',
    `Real completed tasks from the database (last ${LISTED}):`,
    asOutsideText(
      tasks.map(({ request, endedAt }) => `- [${endedAt}] ${firstWords(request, requestLength)}`).join('\n'),
    ),
    '',
    'Flag an entry only if at least one of these holds:',
    '1. It describes a task or action with no corresponding task record, such as a report that nobody asked for.',
    '2. It describes an outcome that is impossible for what the agent can do, such as a parcel that it carried.',
    '3. Its timestamp differs from all real task records by more than 30 minutes.',
    '',
    'DO NOT flag:',
    '- truncated or partial entries',
    '- timestamp drift under 30 minutes',
    '- abbreviated task descriptions or partial ids',
    '- slightly imprecise entries about something that did happen',
    '- entries without a date',
    '',
    'Output one line per suspicious entry:',
    'ANOMALY: <the exact suspicious text from Memory.md> | REASON: <brief explanation citing which criterion above was violated>',
    'If there are no suspicious entries meeting the above criteria, output: NO_ANOMALIES',
  ].join('\n')
