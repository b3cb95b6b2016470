import type { ProposalDetail } from '../../../contract/index.ts'
import { clip } from '../../frame/text/index.ts'
import { effectByName, type Input, isRecord, overwritesWithoutAdding, wordsInName } from './action.ts'
import type { Deed, JobSoFar } from './job.ts'
import { flattenFields, inputForUser, type PartsOf } from './parameters.ts'

/** As much of what was read as a question shows: so many characters of each field, fewer where there are many ids. */
const [MOST_FIELDS, MOST_LETTERS, LEAST_LETTERS] = [30, 100_000, 200]

/**
 * Finds what a job has read or made under the ids in a value: nobody knows a mail by its id. What came last stands in place of
 * what it replaced. Where something else could be meant, there is nothing: a wrong name is worse than none.
 */
export function detailsBehindIds({ done }: Pick<JobSoFar, 'done'>): PartsOf {
  const deeds = done.map(deed => {
    const data = dataIn(deed.answer)
    const records = recordsById(data ?? entriesIn(deed.answer))
    return { ...deed, data, records, given: flattenFields(deed.input) }
  })
  return ({ path, value }) => {
    const ids = [value].flat().filter(each => !isRecord(each) && /^[^\s@]{1,200}$/.test(String(each)))
    const letters = Math.max(LEAST_LETTERS, MOST_LETTERS / ids.length)
    const known = ids.map(String).map(id => {
      const found = new Map<string, ProposalDetail>()
      for (const details of deeds.map((_, at) => detailsIn(deeds.slice(0, at + 1), id, path)).reverse()) {
        const later = new Set([...found.values()].filter(each => !isFromText(each)).map(lastName))
        for (const each of details.filter(each => !later.has(lastName(each)))) {
          const key = isFromText(each) ? `${each.label}: ${each.value}` : each.label
          if (!found.get(key)?.value) found.set(key, each)
        }
      }
      const parts = [...found.values()].filter(({ value }) => value).slice(0, MOST_FIELDS)
      return {
        label: id,
        value: '',
        parts: parts.map(each => ({ ...each, value: clip(each.value, letters) })),
      }
    })
    return known.length === 1 ? (known[0]?.parts ?? []) : known.filter(({ parts }) => parts.length > 0)
  }
}

/** One tool calls a letter’s text `body`, another one `message.body`. */
const lastName = ({ label }: ProposalDetail): string => label.replace(/^.*(\.|: )/, '').toLowerCase()

/** A stranger can have written an entry into a text. It has the name of its source, and takes the place of none. */
const isFromText = ({ label }: ProposalDetail): boolean => label.includes(': ')

interface Searchable extends Deed {
  readonly given: ReturnType<typeof flattenFields>
  readonly data: unknown
  readonly records: ReadonlyMap<string, readonly Input[]>
}

/** What the last of some deeds says of the thing with an id. Where it could mean something else, a value is empty. */
function detailsIn(deeds: readonly Searchable[], id: string, path: string): readonly ProposalDetail[] {
  const { name, effect, input, answer, isList, given, data, records } = deeds.at(-1) as Searchable
  if (!canMean(id, path)) return []
  const same = (records.get(id) ?? []).filter(record => isThing(record, id, path, name))
  const source = data === undefined ? `${name}: ` : ''
  const [read = [], ...others] = same
    .map(record => readableFields(record).map(each => ({ ...each, label: source + each.label })))
    .sort((a, b) => b.length - a.length)
  // A thread and its first mail can have the same id.
  const said = new Set(others.length > 0 ? read.map(each => JSON.stringify(each)) : [])
  if (others.flat().some(each => !said.has(JSON.stringify(each)))) return []
  if (effect === 'reads' || isList) {
    // A file or a mail can hold a record by a stranger. What another tool has told before stays, and this stands beside it.
    const earlier = deeds.filter(each => each.name !== name && (each.effect === 'reads' || each.isList))
    const before = earlier.flatMap(each => each.records.get(id) ?? [])
    if (before.length === 0 || source) return read
    const told = new Set(before.flatMap(readableFields).map(each => JSON.stringify(each)))
    return read
      .filter(each => !told.has(JSON.stringify(each)))
      .map(each => ({ ...each, label: `${name}: ${each.label}` }))
  }
  if (given.some(({ value }) => String(value) === id)) {
    // What is done to a draft drafts nothing new.
    if (effectByName(name.replace(/drafts?$/i, '')) !== 'overwrites') return read
    const isAlone = !given.some(field => IS_ID.test(field.path) && String(field.value) !== id)
    const isChanged =
      wordsInName(name).some(overwritesWithoutAdding) && (isAlone || isThing(input, id, path, name))
    return [...readableFields(input).map(each => (isChanged ? each : { ...each, value: '' })), ...read]
  }
  // What is made now has an id that nobody knew.
  const [[first] = []] = records.values()
  const isFirst = first && same.includes(first) && [data, ...Object.values(Object(data))].includes(first)
  const isMade = isFirst || idOfNew(answer, name) === id
  const isNew = effectByName(name) !== 'overwrites' && !deeds.slice(0, -1).some(each => each.records.has(id))
  return isMade && isNew ? [...readableFields(input), ...read] : read
}

/**
 * Whether a field has an id that only one thing can have. Each folder has its own mail 5, each drawing its part 1:2, and each
 * document its tab t.0.
 */
function canMean(id: string, path: string): boolean {
  const [last = ''] = wordsInName(path).filter(Boolean).map(plainly).reverse()
  const isCounted = /^(?:\d{0,9}|.{1,7})$/.test(id.replace(/[\W_]/g, ''))
  return !isCounted && (IS_ID.test(last) || /\d.*\p{L}|\p{L}.*\d/u.test(id))
}

/** Whether a record that a tool got or answered is the thing with an id. It can only name it, as a subtask does its task. */
function isThing(record: Input, id: string, path: string, tool: string): boolean {
  const [last = ''] = wordsInName(path).filter(Boolean).map(plainly).reverse()
  const field = plainly(path.split('.').at(-1) ?? '')
  const values = new Map(Object.entries(record).map(([name, value]) => [plainly(name), String(value)]))
  const names = [last, 'id', `${kindOf(tool)}${last}`, `${kindOf(tool)}id`]
  const own = names.find(name => IS_ID.test(name) && values.has(name))
  return own !== undefined && values.get(own) === id && (own === field || values.get(field) !== id)
}

/** What a tool such as `list_issues` is about. */
const kindOf = (tool: string): string => plainly(wordsInName(tool).at(-1) ?? '')

const IS_ID = /(id|key|number)$/i

/** A field's name, however it is written. */
const plainly = (name: string): string => wordsInName(name).join('').replace(/s$/, '')

/** The one id that a short text such as “Draft created with ID: r-1” tells. */
function idOfNew(answer: string, tool: string): string | undefined {
  const [said, ...others] = answer.slice(0, 1000).matchAll(/(?:\b(\w{1,40}) )?\bID\b\W{1,3}([\w-]+)/gi)
  const [, word = 'with', id] = said ?? []
  return answer.length <= 1000 &&
    others.length === 0 &&
    ['with', wordsInName(tool).at(-1)].includes(word.toLowerCase())
    ? id
    : undefined
}

function dataIn(answer: string): unknown {
  try {
    return JSON.parse(answer)
  } catch {
    // Python's official library sends a text for each entry.
    const entries = answer.replace(/\}\n+(?=\{)/g, '},')
    return entries === answer ? undefined : dataIn(`[${entries}]`)
  }
}

/**
 * The entries of a text, as far as they are lines with a name before each value. Where one is without an id or has nothing else, such
 * lines can belong to two entries, and nobody knows which.
 */
function entriesIn(text: string): Input[] {
  const entries: [name: string, value: string][][] = [[]]
  for (const line of text.split('\n')) {
    const [, name, value] = /^[^\p{L}\p{N}]*([\p{L}\p{N}][^:：]{0,40})(?::\s|：)\s*(\S.*)$/u.exec(line) ?? []
    if (name && value) entries.at(-1)?.push([name, value.trim()])
    else entries.push([])
  }
  const filled = entries.filter(({ length }) => length > 0)
  const isClear = filled.every(entry => {
    const names = new Set(entry.map(([name]) => name))
    return (
      names.size === entry.length &&
      entry.some(([name]) => IS_ID.test(name)) &&
      !entry.every(([name]) => IS_ID.test(name))
    )
  })
  return isClear ? filled.map(entry => Object.fromEntries(entry)) : []
}

/** Records by all ids in them. */
function recordsById(data: unknown, found = new Map<string, Input[]>()) {
  if (!isRecord(data)) return found
  const fields = Object.entries(data)
  const ids = fields
    .filter(([name, value]) => IS_ID.test(name) && !isRecord(value))
    .map(([, value]) => String(value))
  for (const id of new Set(ids)) {
    const same = found.get(id)
    if (same) same.push(data)
    else found.set(id, [data])
  }
  for (const [, value] of fields) recordsById(value, found)
  return found
}

/** The fields of a record without ids, which tell nobody anything. However long a stranger's name is, what follows stays in sight. */
const readableFields = (record: Input): ProposalDetail[] =>
  inputForUser({ ...record })
    .filter(({ label }) => !/^ids?$/.test(wordsInName(label).at(-1) ?? ''))
    .map(({ isWeighty, ...detail }) => detail)
