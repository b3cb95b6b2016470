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
        const details = isNamed ? detailsIn(deed, id) : namedBy(deed, id)
        found.push(...details.filter(({ label }) => !known.has(label)))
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
  const given = new Set(flattenFields(deed.input).flatMap(({ value }) => [value].flat().map(String)))
  return { ...deed, data, given, own: recordsById(data, /^_?id$/i), others: recordsById(data, IS_ID) }
}

const IS_ID = /(id|key|number)$/i

function parsed(answer: string): unknown {
  try {
    return JSON.parse(answer)
  } catch {
    return undefined
  }
}

function recordsById(data: unknown, named: RegExp, found = new Map<string, object[]>()) {
  if (!isRecord(data)) return found
  for (const [name, value] of Object.entries(data)) {
    if (isRecord(value)) recordsById(value, named, found)
    else if (named.test(name)) {
      const same = found.get(String(value)) ?? []
      if (same.length < MOST_FIELDS) found.set(String(value), [...same, data])
    }
  }
  return found
}

function detailsIn(deed: Searchable, id: string): ProposalDetail[] {
  const { name, effect, input, answer, isList, data, given, own, others } = deed
  const isAbout = given.has(id)
  const records = own.get(id) ?? others.get(id) ?? (isAbout && isRecord(data) ? [data] : [])
  const text = isRecord(data) ? undefined : isAbout ? answer : textAround(answer, id)
  // What has made it says what it is. The words of a search don't.
  const isMade = effect !== 'reads' && !isList && (isAbout || records.length > 0 || text)
  const made = isMade ? readableFields(input) : []
  const isSaid = (detail: ProposalDetail) =>
    made.some(({ label, value }) => label === detail.label && value === detail.value)
  return [
    ...records
      .flatMap(record => readableFields(record, own.has(id) ? undefined : id))
      .filter(detail => !isSaid(detail)),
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
    let [from, to] = [at, at + 1]
    while (from > at - LINES && lines[from - 1]?.trim()) from--
    while (to <= at + LINES && lines[to]?.trim()) to++
    return [lines.slice(from, to).join('\n')]
  })
  return [...new Set(around)].slice(0, 3).join('\n…\n')
}
