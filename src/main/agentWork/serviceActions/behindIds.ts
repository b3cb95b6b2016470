import type { ProposalDetail } from '../../../contract/index.ts'
import { clip } from '../../frame/text/index.ts'
import { effectByName, isRecord, wordsInName } from './action.ts'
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
    const kinds = wordsInName(path).slice(0, -1).filter(Boolean).map(plainly)
    const ofKind = deeds.filter(({ name }) => wordsInName(name).some(word => kinds.includes(plainly(word))))
    const letters = Math.max(LEAST_LETTERS, MOST_LETTERS / ids.length)
    const known = ids.map(String).map(id => {
      const isNamed = IS_ID.test(path.replace(/s$/, '')) || isId(id)
      const found: ProposalDetail[] = []
      const known = new Set<string>()
      // Contact 5 isn't issue 5.
      const asked = isCount(id) && ofKind.length > 0 ? ofKind : deeds
      // What else was read may only name it, as a subtask does its task.
      const isItself = (deed: Searchable) => deed.own.has(id) || (isChange(deed) && isAbout(deed, id))
      for (const deed of [...asked.filter(isItself), ...asked.filter(each => !isItself(each))]) {
        const details = isNamed ? detailsIn(deed, id, path) : namedBy(deed, id)
        // So nobody takes a contact's name for that of the issue with the same number.
        const told = details.map(each =>
          isCount(id) && each.label !== deed.name ? { ...each, label: `${deed.name}: ${each.label}` } : each,
        )
        const same = ({ label, value }: ProposalDetail) => `${label}: ${value}`
        const isNews = (each: ProposalDetail) => !known.has(each.label) && !known.has(same(each))
        const news = told.filter(isNews).slice(0, MOST_FIELDS)
        found.push(...news)
        // Two texts of one tool can tell of different things, and a copy has a name of its own.
        const replaces = deed.own.has(id) || (isItself(deed) && !makesNew(deed))
        for (const each of news) known.add(replaces && each.label !== deed.name ? each.label : same(each))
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
  // What was asked for several says nothing of one.
  const given = new Set(
    flattenFields(deed.input).flatMap(({ path, value }) =>
      path.includes('[') || (isCount(String(value)) && !IS_ID.test(path)) ? [] : [String(value)],
    ),
  )
  const lines = isRecord(data) ? [] : deed.answer.split('\n')
  return { ...deed, data, lines, given, own: recordsById(data, /^_?id$/i), others: recordsById(data, IS_ID) }
}

const isChange = ({ effect, isList }: Deed): boolean => effect !== 'reads' && !isList

/** Whether a deed adds something, whatever its server says of an update. */
const makesNew = ({ name, effect }: Deed): boolean =>
  effect !== 'reads' && effectByName(name) !== 'overwrites'

/** Whether a deed was done with what has an id. A copy isn't what it was made of. */
const isAbout = (deed: Searchable, id: string): boolean =>
  deed.given.has(id) && (!makesNew(deed) || deed.own.size === 0)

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

/**
 * The records with an id, and all that belongs to it. The number of an issue isn't the id of another one, and where a mere number
 * is the id of several things, nobody knows which is meant.
 */
function recordsWith(id: string, path: string, { own, others }: Searchable): readonly object[] | undefined {
  const names = [path.split('.').at(-1) ?? '', wordsInName(path).at(-1) ?? ''].map(plainly)
  const kind = names.find(name => name !== 'id' && others.has(`${name}=`))
  const same = others.get(`${kind}=${id}`)
  if (isCount(id)) return kind ? same : own.get(id)?.length === 1 ? own.get(id) : undefined
  return same ? [...new Set([...(own.get(id) ?? []), ...same])] : (own.get(id) ?? others.get(id))
}

function detailsIn(deed: Searchable, id: string, path: string): ProposalDetail[] {
  const { name, input, answer, data, lines, given, own } = deed
  const isOwn = isAbout(deed, id)
  const records = recordsWith(id, path, deed) ?? (isOwn && isRecord(data) ? [data] : [])
  const text = isRecord(data) ? undefined : isOwn ? answer : textAround(lines, id, path)
  // What has made it says what it is. The words of a search don't.
  const isOfOther = !makesNew(deed) && [...given].some(each => own.has(each))
  const isMade = isChange(deed) && (given.has(id) ? isOwn : !isOfOther && (records.length > 0 || text))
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

/** How many lines on either side of an id are shown, and how many characters of a long one. */
const [LINES, LENGTH] = [6, 300]

/** What a text says around an id. A list can have it in a line with all else, or in one of its own. */
function textAround(lines: readonly string[], id: string, path: string): string | undefined {
  if (!/\d/.test(id)) return undefined
  const sign = id.replace(/[^\p{L}\p{N}]/gu, '\\$&')
  // A small number can be anything.
  const before = /^\d{1,5}$/.test(id) ? '(?:#|\\b(?:id|key|number)\\W{1,4})' : '(?<![\\w.-])'
  const named = new RegExp(`${before}${sign}(?![\\w-])`, 'i')
  const label = new RegExp(`[^:：=|,([（]*[:：=]\\W*${sign}|${sign}`, 'i')
  const found = lines.flatMap((line, at) => {
    const { index, 0: match } = (line.includes(id) && named.exec(line)) || { index: -1, 0: '' }
    return match ? [{ line, at, beforeId: line.slice(0, index + match.length - id.length) }] : []
  })
  // A thread can have the id of its first mail.
  const own = found.filter(
    ({ beforeId }) => plainly(beforeId.slice(-LENGTH)) === plainly(path.split('.').at(-1) ?? ''),
  )
  const around = (own.length > 0 ? own : found).slice(0, MOST_FIELDS).flatMap(({ line, at, beforeId }) => {
    const near = line.slice(Math.max(0, beforeId.length - LENGTH), beforeId.length + LENGTH)
    return /\p{L}/u.test(near.replace(label, '')) ? [near.trim()] : linesOfSame(lines, at, beforeId)
  })
  return [...new Set(around)].slice(0, 3).join('\n…\n')
}

/**
 * The lines around one with an id, up to a gap, and the line below which they are set in. There are none where another id stands
 * among them, or where they are too many: nobody knows what belongs to which.
 */
function linesOfSame(lines: readonly string[], at: number, beforeId: string): string[] {
  const wordsOf = (text: string) => text.replace(/[^\p{L}]+/gu, ' ').trimStart()
  const start = wordsOf(beforeId)
  const depth = (line = '') => (/[\p{L}\p{N}]/u.test(line) ? line.search(/\S/) : -1)
  const own = depth(lines[at])
  const isOther = (line = '') => wordsOf(line).startsWith(start)
  let [from, to] = [at, at + 1]
  while (at - from < MOST_FIELDS && depth(lines[from - 1]) >= own && !isOther(lines[from - 1])) from--
  while (to - at < MOST_FIELDS && depth(lines[to]) >= own && !isOther(lines[to])) to++
  const isShared = [from - 1, to].some(next => depth(lines[next]) >= own)
  if (depth(lines[from - 1]) >= 0) from--
  if (isShared || to - from === 1) return []
  return [lines.slice(Math.max(from, at - LINES), Math.min(to, at + LINES + 1)).join('\n')]
}
