import { db } from '../../frame/storage/index.ts'
import { clipLine } from '../../frame/text/index.ts'

const ID = /\b[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\b/g

/** The tables with everything that a capability's parameter can name. */
const NAMED = [
  ['agents', 'name'],
  ['clients', 'name'],
  ['projects', 'name'],
  ['workflows', 'name'],
  ['provider_configs', 'name'],
  ['platform_credentials', 'alias'],
  ['tasks', 'text'],
]
  .map(([table, column]) => `SELECT ${column} AS name FROM ${table} WHERE id = ?1`)
  .join(' UNION ALL ')

/** The text with names in place of ids. The id of something that is gone stays. */
export const withNames = (text: string): string =>
  text.replace(ID, id => {
    const found = db.get<{ name: string }>(NAMED, [id])
    return found ? clipLine(found.name, 60) : id
  })
