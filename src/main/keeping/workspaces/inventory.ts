import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { WorkspaceInventory } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { databaseUnder, openDatabase } from '../../frame/storage/index.ts'

/** By kind of thing: the table that has it. */
const TABLES = {
  agents: 'agents',
  conversations: 'chief_sessions',
  messages: 'chief_conversations',
  curricula: 'curricula',
  installedSkills: 'installed_skills',
} as const

type Counts = Record<keyof typeof TABLES, number>

const NOTHING: Counts = { agents: 0, conversations: 0, messages: 0, curricula: 0, installedSkills: 0 }

/** Looks into a workspace without making it the running one. */
export function inventoryWorkspace(root: string): WorkspaceInventory {
  const database = databaseUnder(root)
  const artifactFiles = countEntries(join(dirname(database), 'artifacts'))
  if (!existsSync(database)) return { dbExists: false, ...NOTHING, artifactFiles }
  return { dbExists: true, ...countRows(database), artifactFiles }
}

/**
 * Counts what a database has. If it is damaged that is said, and never that it is empty: its user may be about to
 * destroy it.
 */
function countRows(path: string): Counts {
  try {
    const database = openDatabase(path, { readOnly: true })
    try {
      const tables = database.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'")
      const existing = new Set(tables.map(({ name }) => name))
      const count = (table: string) =>
        existing.has(table)
          ? (database.get<{ rows: number }>(`SELECT count(*) AS rows FROM ${table}`)?.rows ?? 0)
          : 0
      return Object.fromEntries(Object.entries(TABLES).map(([kind, table]) => [kind, count(table)])) as Counts
    } finally {
      database.close()
    }
  } catch (error) {
    const sentence = `DuvevOV can’t read the database ${path}, so it can’t say what this workspace holds.`
    throw new ExplainedError((error as Error).message, sentence, { cause: error })
  }
}

function countEntries(folder: string): number {
  try {
    return readdirSync(folder).length
  } catch {
    return 0
  }
}
