import { clip } from '../../frame/text/index.ts'
import { type Input, isRecord, wordsInName } from './action.ts'
import type { Deed, JobSoFar } from './job.ts'
import { inputForUser, type PartsOf } from './parameters.ts'

/** So many fields of each answer, and so many characters of each field, fewer where there are many ids. */
const [MOST_FIELDS, MOST_LETTERS, LEAST_LETTERS] = [30, 100_000, 200]
const LONGEST_PARAGRAPH = 1000

/** A record, or a paragraph of a text, and the ids to which it belongs. */
interface Quote {
  readonly record: Input
  readonly ids: readonly string[]
}

/**
 * Quotes below an id what each tool of the same job has said of it, and what was given to it: nobody knows a mail by its id. A stranger
 * can have written some of that, so the tool's name stands there, and the user judges which is right.
 */
export function detailsBehindIds({ done }: Pick<JobSoFar, 'done'>): PartsOf {
  const tools = done.map(deed => ({ name: deed.name, records: recordsById(deed) }))
  return ({ value }) => {
    const ids = [value].flat().map(String)
    const letters = Math.max(LEAST_LETTERS, MOST_LETTERS / ids.length)
    const partsFor = (id: string) =>
      tools.flatMap(({ name, records }) => {
        const fields = (records.get(id) ?? []).flatMap(({ record }) => inputForUser(record))
        const readable = fields.filter(({ label }) => !isId(label)).slice(0, MOST_FIELDS)
        return readable.map(each => ({ label: `${name}: ${each.label}`, value: clip(each.value, letters) }))
      })
    const known = ids.map(id => ({ label: id, value: '', parts: partsFor(id) }))
    return known.length === 1 ? (known[0]?.parts ?? []) : known.filter(({ parts }) => parts.length > 0)
  }
}

function recordsById({ name, effect, isList, input, answer }: Deed) {
  const said = quotesIn(answer, name)
  // What was made comes first in the answer.
  const made = said.find(({ ids }) => ids.length > 0)?.ids ?? []
  const given = { record: input, ids: [...new Set([...ownIds(input, name), ...made])] }
  const all = effect === 'reads' || isList ? said : [given, ...said]
  return Map.groupBy(
    all.flatMap(({ record, ids }) => ids.map(id => ({ record, id }))),
    ({ id }) => id,
  )
}

function quotesIn(answer: string, tool: string): readonly Quote[] {
  try {
    // Python's official library sends a text for each entry.
    return recordsIn(JSON.parse(`[${answer.replace(/\}\n+(?=\{)/g, '},')}]`), tool)
  } catch {
    const paragraphs = answer.split(/\n\s*(?:[-=*_]{3,}\s*)?\n/)
    return paragraphs
      .filter(({ length }) => length <= LONGEST_PARAGRAPH)
      .map(text => ({ record: { text }, ids: text.split(/[^\w+/=.-]+|=(?=\w)|\.(?!\w)/).filter(isUnique) }))
  }
}

/** All records in an answer. One that has the id of a record around it, as a thread's first mail has, is told with that. */
function recordsIn(data: unknown, tool: string, around: readonly string[] = []): readonly Quote[] {
  if (!isRecord(data)) return []
  const ids = ownIds(data, tool).filter(id => !around.includes(id))
  const inner = Object.values(data).flatMap(each => recordsIn(each, tool, [...around, ...ids]))
  return [{ record: data, ids }, ...inner]
}

/** A record's `id` and `key`, or else the id that its tool is named after, or the first: an event also names its calendar. */
function ownIds(record: Input, tool: string): readonly string[] {
  const ids = Object.entries(record).filter(([name]) => isId(name))
  const about = wordsInName(tool).map(word => word.replace(/s$/, ''))
  const own = ids.filter(([name]) => /^(id|key)$/i.test(name))
  const named = ids.filter(([name]) => about.includes(wordsInName(name)[0] ?? ''))
  const chosen = own.length > 0 ? own : named.length > 0 ? named : ids.slice(0, 1)
  return chosen.map(([, value]) => String(value)).filter(isUnique)
}

const isId = (name: string): boolean => /^([gu]*ids?|key)$/.test(wordsInName(name).at(-1) ?? '')

/** Whether one thing alone has an id. Each folder has its mail 5, and each drawing its part 1:2, but only one issue is PROJ-12. */
const isUnique = (id: string): boolean =>
  /^[A-Z][A-Z\d]+-\d+$/.test(id) || !/^(?:[a-z]*\d{0,9}|.{1,7})$/i.test(id.replace(/[\W_]/g, ''))
