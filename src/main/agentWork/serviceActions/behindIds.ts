import type { ProposalDetail } from '../../../contract/index.ts'
import { clip } from '../../frame/text/index.ts'
import { isRecord, wordsInName } from './action.ts'
import type { Deed, JobSoFar } from './job.ts'
import { flattenFields, inputForUser, type PartsOf } from './parameters.ts'
import { isId } from './services/found.ts'

/** As much of what was read as a question shows: so many characters of each field, fewer where there are many ids. */
const [MOST_FIELDS, MOST_LETTERS, LEAST_LETTERS] = [30, 100_000, 200]

/**
 * Finds what a job has read or made under the ids in a value: nobody knows a mail by its id. What came last stands in place of
 * what it replaced.
 */
export function detailsBehindIds({ done, input }: JobSoFar): PartsOf {
  const handedOver = { name: 'handed over', effect: 'reads', input: {}, answer: input } as const
  const deeds = [handedOver, ...done].reverse().map(searchable)
  return ({ path, value }) => {
    const ids = [value].flat().filter(each => !isRecord(each) && /^[^\s@]{1,200}$/.test(String(each)))
    const letters = Math.max(LEAST_LETTERS, MOST_LETTERS / ids.length)
    const known = ids.map(String).map(id => {
      const isNamed = IS_ID.test(path.replace(/s$/, '')) || isId(id)
      const found: ProposalDetail[] = []
      for (const deed of deeds) {
        const known = new Set(found.map(({ label }) => label))
        const details = isNamed ? detailsIn(deed, id, path) : namedBy(deed, id)
        // So nobody takes a contact's name for that of the issue with the same number.
        const told = details.map(each =>
          isCount(id) && each.label !== deed.name ? { ...each, label: `${deed.name}: ${each.label}` } : each,
        )
        found.push(...told.filter(({ label }) => !known.has(label)))
      }
      const parts = found.slice(0, MOST_FIELDS)
      return {
        label: id,
        value: '',
        parts: parts.map(each => ({ ...each, value: clip(each.value, letters) })),
      }
    })
    return known.length === 1 ? (known[0]?.parts ?? []) : known.filter(({ parts }) => parts.length > 0)
  }
}

/** Some fields have ids without saying so, such as a channel. A mere word or number there is none. */
const namedBy = ({ own }: Searchable, id: string): ProposalDetail[] =>
  /\d/.test(id) && /\p{L}/u.test(id) ? (own.get(id) ?? []).flatMap(record => readableFields(record)) : []

type Searchable = ReturnType<typeof searchable>

/** A deed, of which many ids can be asked. */
function searchable(deed: Deed) {
  const data = parsed(deed.answer)
  const given = new Set(
    flattenFields(deed.input).flatMap(({ path, value }) =>
      [value]
        .flat()
        .map(String)
        .filter(each => !isCount(each) || IS_ID.test(path)),
    ),
  )
  return { ...deed, data, given, own: recordsById(data, /^_?id$/i), others: recordsById(data, IS_ID) }
}

/** A mere number is the id of many things, of each kind one. */
const isCount = (id: string): boolean => /^\d{1,9}$/.test(id)

/** A field's name, however it is written. */
const plainly = (name: string): string => wordsInName(name).join('').replace(/s$/, '')

const IS_ID = /(id|key|number)$/i

function parsed(answer: string): unknown {
  try {
    return JSON.parse(answer)
  } catch {
    // Python's official library sends a text for each entry.
    const entries = answer.replace(/\}\n(?=\{)/g, '},')
    return entries === answer ? undefined : parsed(`[${entries}]`)
  }
}

function recordsById(data: unknown, named: RegExp, found = new Map<string, object[]>()) {
  if (!isRecord(data)) return found
  for (const [name, value] of Object.entries(data)) {
    if (isRecord(value)) recordsById(value, named, found)
    else if (named.test(name)) {
      for (const key of [String(value), `${plainly(name)}=${value}`, `${plainly(name)}=`]) {
        const same = found.get(key) ?? []
        if (same.length < MOST_FIELDS) found.set(key, [...same, data])
      }
    }
  }
  return found
}

/** The records with an id, and all that belongs to it. The number of an issue isn't the id of another one. */
function recordsWith(id: string, path: string, { own, others }: Searchable): readonly object[] | undefined {
  const names = [path.split('.').at(-1) ?? '', wordsInName(path).at(-1) ?? ''].map(plainly)
  const kind = names.find(name => name !== 'id' && others.has(`${name}=`))
  const same = others.get(`${kind}=${id}`)
  if (kind && isCount(id)) return same
  return same ? [...new Set([...(own.get(id) ?? []), ...same])] : (own.get(id) ?? others.get(id))
}

function detailsIn(deed: Searchable, id: string, path: string): ProposalDetail[] {
  const { name, effect, input, answer, isList, data, given, own } = deed
  const isAbout = given.has(id)
  const records = recordsWith(id, path, deed) ?? (isAbout && isRecord(data) ? [data] : [])
  const text = isRecord(data) ? undefined : isAbout ? answer : textAround(answer, id)
  // What has made it says what it is. The words of a search don't.
  const isMade = effect !== 'reads' && !isList && (isAbout || records.length > 0 || text)
  const made = isMade ? readableFields(input) : []
  const isSaid = (detail: ProposalDetail) =>
    made.some(({ label, value }) => label === detail.label && value === detail.value)
  return [
    ...records
      .flatMap(record => readableFields(record, own.has(id) ? undefined : id))
      .filter(detail => !isSaid(detail))
      // However long a stranger's name is, what follows stays in sight.
      .map(({ isWeighty, ...detail }) => detail),
    ...(text ? inputForUser({ [name]: text }) : []),
    ...made,
  ]
}

/** The fields of a record without ids, which tell nobody anything. That it only belongs to this one is said. */
const readableFields = (record: object, owner?: string): ProposalDetail[] =>
  inputForUser({ ...record }).filter(
    ({ label, value }) => !/^ids?$/.test(wordsInName(label).at(-1) ?? '') || value === owner,
  )

/** How many lines on either side of an id can belong to the same thing, and how many characters of a long one. */
const [LINES, LENGTH] = [6, 300]

/** What a text says around an id. A list can have it in a line with all else, or in one of its own. */
function textAround(text: string, id: string): string | undefined {
  if (!/\d/.test(id) || !text.includes(id)) return undefined
  const sign = id.replace(/[^\p{L}\p{N}]/gu, '\\$&')
  // A small number can be anything.
  const before = /^\d{1,5}$/.test(id) ? '(?:#|\\b(?:id|key|number)\\W{1,4})' : '(?<![\\w.-])'
  const named = new RegExp(`${before}${sign}(?![\\w-])`, 'i')
  const label = new RegExp(`[^:=|,([]*[:=]\\W*${sign}|${sign}`, 'i')
  const lines = text.split('\n')
  const around = lines.flatMap((line, at) => {
    const found = named.exec(line)
    if (!found) return []
    const near = line.slice(Math.max(0, found.index - LENGTH), found.index + LENGTH)
    if ((near.replace(label, '').match(/\p{L}{2,}/gu) ?? []).length > 1) return [near.trim()]
    const idAt = found.index + found[0].length - id.length
    return linesOfSame(lines, at, line.slice(0, idAt)) ?? []
  })
  return [...new Set(around)].slice(0, 3).join('\n…\n')
}

/**
 * The lines around one with an id that are about the same thing. Entries without a gap between them are told apart by how far
 * their lines are set in, or where each begins with its id. Else it isn't known what belongs to which.
 */
function linesOfSame(lines: readonly string[], at: number, beforeId: string): string | undefined {
  // A mere rule, such as “---”, is a gap.
  const depth = (line = '') => (/[\p{L}\p{N}]/u.test(line) ? line.search(/\S/) : -1)
  const own = depth(lines[at])
  const isOther = (line = '') => beforeId.trim() !== '' && line.startsWith(beforeId)
  let [from, to] = [at, at + 1]
  while (from > at - LINES && depth(lines[from - 1]) >= own && !isOther(lines[from - 1])) from--
  while (to <= at + LINES && depth(lines[to]) >= own && !isOther(lines[to])) to++
  if (from < at && (isOther(lines[from - 1]) || isOther(lines[to]))) {
    let first = from
    while (depth(lines[first - 1]) >= own) first--
    if (!isOther(lines[first])) return undefined
    from = at
  }
  const head = depth(lines[from - 1])
  return lines.slice(head >= 0 && head < own ? from - 1 : from, to).join('\n')
}
