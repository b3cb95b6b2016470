import { setImmediate } from 'node:timers/promises'
import { db } from '../storage/index.ts'
import { fold, wordsIn } from '../text/index.ts'

const PIECE = 50

/**
 * The ids of the tasks that say every word of a query, be it in the request, the result, the fault or the agent's
 * name. There can be many, with long results: whatever else is asked for is answered in between.
 */
export async function findTasks(workspaceId: string, query: string): Promise<string[]> {
  const words = wordsIn(query)
  const found: string[] = []
  for (let from = Number.MAX_SAFE_INTEGER; ; await setImmediate()) {
    const piece = db.all<{ id: string; place: number; said: string }>(
      `SELECT id, rowid AS place, concat_ws(char(10), agent_name, text, error, result) AS said
       FROM tasks WHERE workspace_id = ? AND rowid < ? ORDER BY rowid DESC LIMIT ${PIECE}`,
      [workspaceId, from],
    )
    found.push(...piece.filter(({ said }) => says(said, words)).map(({ id }) => id))
    from = piece.at(-1)?.place ?? 0
    if (piece.length < PIECE) return found
  }
}

function says(text: string, words: readonly string[]): boolean {
  const isIn = (all: string) => words.every(word => all.includes(word))
  // To fold a text takes long, and most need it for no more than their capitals.
  return isIn(text.toLowerCase()) || (NOT_PLAIN.test(text) && isIn(fold(text)))
}

const NOT_PLAIN = /[^\0-\x7f]/
