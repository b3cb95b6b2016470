import { existsSync, readFileSync, statSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import type { Home } from '../home.ts'

/** What the application writes about itself. Nothing of it is what an action was asked for. */
const OF_ITSELF =
  /^(?:app_events|app_prefs|users|capability_query_log|agent_outcomes|education_usage|sqlite_.*)$/
/** Figures about the agents' work. */
const FIGURES = /^(?:meta|tasks_\w+|cost_estimate_json|updated_at|last_\w+_at|next_run_at|artifact_path)$/
const FILES = /^(?:memory\/vault|workspace\/agents|config|.*\.json)/

type Stored = Readonly<Record<string, unknown>>
type Records = ReadonlyMap<string, Stored>

/** Everything that is stored, each record under its table and its name. */
export function recordsOf(home: Home): Records {
  const database = new DatabaseSync(home.inside('DuvevOV/workspace/duvevov.db'), { readOnly: true })
  const records = new Map<string, Stored>()
  try {
    const named = database.prepare('SELECT id, name FROM agents').all()
    const agents = new Map<unknown, unknown>(named.map(({ id, name }) => [id, name]))
    const tables = database.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").all()
    for (const name of tables.map(table => String(table.name)).filter(name => !OF_ITSELF.test(name))) {
      for (const { place, ...record } of database.prepare(`SELECT rowid AS place, * FROM ${name}`).all()) {
        const owner = agents.get(record.agent_id)
        const id = record.id ?? (record.project_id ? `${owner} ${record.project_id}` : place)
        records.set(`${name} ${id}`, record)
      }
    }
  } finally {
    database.close()
  }
  for (const file of home.listing('DuvevOV')) {
    const path = home.inside(`DuvevOV/${file}`)
    if (!FILES.test(file) || file.includes('Memory.md') || !existsSync(path) || !statSync(path).isFile())
      continue
    records.set(`file ${file}`, { text: readFileSync(path, 'utf8') })
  }
  return records
}

/** Ids and days, which differ each time. */
const OF_THE_DAY = /[0-9a-f]{8}-[0-9a-f-]{27}|20\d\d-\d\d-\d\d(?:T[\d:.]+Z)?/g

/** What people call a record: its id if a story has given it one. */
const called = (key: string, record: Stored) => {
  const [table] = key.split(' ')
  const { request } = JSON.parse(String(record.meta ?? '{}')).step ?? {}
  const name =
    request ??
    record.name ??
    record.title ??
    record.alias ??
    record.domain ??
    record.text ??
    record.content ??
    record.action_category
  if (table === 'file') return String(/^# .+/.exec(String(name)) ?? key.replace(OF_THE_DAY, '#'))
  return key.search(OF_THE_DAY) >= 0 ? `${table} “${String(name ?? '').slice(0, 60)}”` : key
}

/** The database's own clock writes "2026-03-05 14:07:09" and means Greenwich's time. */
const isNow = (value: unknown) =>
  typeof value === 'string' &&
  Math.abs(Date.now() - Date.parse(value.replace(/ ([\d:]{8})$/, 'T$1Z'))) < 60_000

function changesOf(key: string, old: Stored, now: Stored): string[] {
  if (!key.startsWith('file ')) {
    return Object.entries(now)
      .filter(([column, value]) => value !== old[column] && !FIGURES.test(column) && !isNow(value))
      .map(([column, value]) => `${column} = ${value}`)
  }
  const [before = [], after = []] = [old, now].map(({ text }) => String(text).split('\n').filter(Boolean))
  return [
    ...after.filter(line => !before.includes(line)).map(line => `+ ${line}`),
    ...before.filter(line => !after.includes(line)).map(line => `- ${line}`),
  ]
}

/** The changes between two moments, one line each: "+" for what was added, "-" for what is gone. */
export function changesFrom(before: Records, after: Records): string[] {
  const added = [...after].filter(([key]) => !before.has(key)).map(([key, now]) => `+ ${called(key, now)}`)
  const others = [...before].flatMap(([key, old]) => {
    const now = after.get(key)
    if (!now) return `- ${called(key, old)}`
    return changesOf(key, old, now).map(change => `${called(key, old)}: ${change.replace(OF_THE_DAY, '#')}`)
  })
  return [...added, ...others].toSorted()
}
