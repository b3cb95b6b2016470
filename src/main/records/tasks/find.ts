import { setImmediate } from 'node:timers/promises'
import { db, soundJson } from '../../frame/storage/index.ts'
import { fold, wordsIn } from '../../frame/text/index.ts'

const PIECE = 50

const STEP = `${soundJson('tasks.meta')} ->> '$.step`

/**
 * All texts of a task that are searched. Agent, project, client and workflow are found by their present names, and some
 * also by the name that they had then.
 */
const SAID = `concat_ws(char(10), agent_name, agents.name, projects.name, clients.name, ${STEP}.workflowName',
  workflows.name, text, error, result)`

/**
 * The ids of the tasks that contain every word of a query: in the request, the result, the error, or the name of the
 * agent, project, client or workflow. With many long tasks this takes a while, so other requests are answered in
 * between.
 */
export async function findTasks(workspaceId: string, query: string): Promise<string[]> {
  const words = wordsIn(query)
  const found: string[] = []
  for (let from = Number.MAX_SAFE_INTEGER; ; await setImmediate()) {
    const piece = db.all<{ id: string; place: number; said: string }>(
      `SELECT tasks.id, tasks.rowid AS place, ${SAID} AS said FROM tasks
       LEFT JOIN agents ON agents.id = agent_id
       LEFT JOIN projects ON projects.id = ifnull(project_id, ${STEP}.projectId')
       LEFT JOIN clients ON clients.id = client_id
       LEFT JOIN workflow_runs ON workflow_runs.id = workflow_run_id
       LEFT JOIN workflows ON workflows.id = workflow_id
       WHERE tasks.workspace_id = ? AND tasks.rowid < ? ORDER BY tasks.rowid DESC LIMIT ${PIECE}`,
      [workspaceId, from],
    )
    found.push(...piece.filter(({ said }) => says(said, words)).map(({ id }) => id))
    from = piece.at(-1)?.place ?? 0
    if (piece.length < PIECE) return found
  }
}

function says(text: string, words: readonly string[]): boolean {
  const isIn = (all: string) => words.every(word => all.includes(word))
  // Folding a text takes long. Most texts need only their capitals changed, so that is tried first.
  return isIn(text.toLowerCase()) || (NOT_PLAIN.test(text) && isIn(fold(text)))
}

const NOT_PLAIN = /[^\0-\x7f]/
