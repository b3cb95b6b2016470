import type { ProposalDetail } from '../../../contract/index.ts'
import { clip } from '../../frame/text/index.ts'
import { effectByName, type Input, isRecord, overwritesWithoutAdding, wordsInName } from './action.ts'
import type { Deed, JobSoFar } from './job.ts'
import { flattenFields, inputForUser, type PartsOf } from './parameters.ts'

/** As much of what was read as a question shows: so many characters of each field, fewer where there are many ids. */
const [MOST_FIELDS, MOST_LETTERS, LEAST_LETTERS] = [30, 100_000, 200]

/**
 * Finds what a job has read or made under the ids in a value: nobody knows a mail by its id. Where something else could be
 * meant, there is nothing: a wrong name is worse than none.
 */
export function detailsBehindIds({ done }: Pick<JobSoFar, 'done'>): PartsOf {
  const deeds = done.map(asSearchable)
  return ({ path, value }) => {
    const ids = [value].flat().filter(each => !isRecord(each) && /^[^\s@]{1,200}$/.test(String(each)))
    const letters = Math.max(LEAST_LETTERS, MOST_LETTERS / ids.length)
    const known = ids.map(String).map(id => {
      const parts = canMean(id, path) ? knownOf(id, path, deeds).slice(0, MOST_FIELDS) : []
      return {
        label: id,
        value: '',
        parts: parts.map(each => ({ ...each, value: clip(each.value, letters) })),
      }
    })
    return known.length === 1 ? (known[0]?.parts ?? []) : known.filter(({ parts }) => parts.length > 0)
  }
}

function asSearchable(deed: Deed) {
  const data = dataIn(deed.answer)
  const given = new Set(flattenFields(deed.input).flatMap(({ value }) => [value].flat().map(String)))
  // What only reads or lists has changed nothing.
  const changes = deed.effect === 'reads' || deed.isList ? [] : readableFields(deed.input)
  return { ...deed, given, changes, data, records: recordsById(data ?? entriesIn(deed.answer)) }
}

/**
 * What the tools have said of the thing with an id. A stranger can have written that into a file or a text, so it takes the place of
 * nothing that was said before, and stands beside that with its tool's name.
 */
function knownOf(
  id: string,
  path: string,
  deeds: readonly ReturnType<typeof asSearchable>[],
): ProposalDetail[] {
  let known: readonly (ProposalDetail & { readonly tool: string; readonly needsTool: boolean })[] = []
  for (const { name: tool, effect, input, answer, given, changes, data, records } of deeds) {
    const own = (records.get(id) ?? []).filter(record => isThing(record, id, path, tool))
    // What is done to a draft drafts nothing new.
    const overwrites = effectByName(tool.replace(/drafts?$/i, '')) === 'overwrites'
    const isMeant = given.has(id)
      ? wordsInName(tool).some(overwritesWithoutAdding) && isThing(input, id, path, tool)
      : !overwrites &&
        known.length === 0 &&
        // “add_member” can answer the group.
        /create|draft/i.test(tool) &&
        (data === undefined ? idOfNew(answer, tool) === id : own.some(each => each === data))
    if (given.has(id) && overwrites && effect !== 'reads') {
      const names = new Set(flattenFields(input).flatMap(field => namesIn(field.path).slice(-1)))
      known = known.filter(({ label }) => !namesIn(label).some(name => names.has(name)))
    }
    // An issue can stand there twice, once in short. What contradicts itself says nothing.
    const [read = [], ...shorter] = own.map(readableFields).sort((a, b) => b.length - a.length)
    const said = new Set(read.map(({ value }) => value))
    const isClear = shorter.flat().every(({ value }) => said.has(value))
    const details = [...(isMeant ? changes : []), ...(isClear ? read : [])].slice(0, MOST_FIELDS)
    // “label: Important” can be what was taken away.
    const needsTool = (data === undefined && own.length > 0) || (isMeant && given.has(id))
    known = [...known, ...details.map(each => ({ ...each, tool, needsTool }))]
  }
  const told = [...new Map(known.map(each => [`${each.label}: ${each.value}`, each])).values()]
  const isSole = told.every(({ tool, needsTool }) => tool === told[0]?.tool && !needsTool)
  return told.map(({ tool, label, value }) => ({ label: isSole ? label : `${tool}: ${label}`, value }))
}

/**
 * Whether a field has an id that only one thing can have. Each folder has its own mail 5, each document its section-12, and each
 * project its DATABASE_URL. Only one issue is PROJ-12.
 */
function canMean(id: string, path: string): boolean {
  const isKey = /^[A-Z][A-Z\d]+-\d+$/.test(id)
  const isCounted = !isKey && /^(?:\p{L}*\d{0,9}|.{1,7})$/u.test(id.replace(/[\W_]|0{3,}/g, ''))
  return !isCounted && (IS_ID.test(lastWord(path)) || /\d.*\p{L}|\p{L}.*\d/u.test(id))
}

/**
 * Whether a record that a tool got or answered is the thing with an id. It can only name it, as a subtask does its task, or hold it:
 * a thread has the id of its first message.
 */
function isThing(record: Input, id: string, path: string, tool: string): boolean {
  const values = new Map(Object.entries(record).map(([name, value]) => [plainly(name), String(value)]))
  const about = wordsInName(tool).join(' ')
  const [last, kind] = [lastWord(path), lastWord(about.replace(/ (by|for|from|in|of|to) .*/, ''))]
  const own = [last, 'id', kind + last, `${kind}id`].find(name => IS_ID.test(name) && values.has(name))
  const field = plainly(path.split('.').at(-1) ?? '')
  const isOwn = own !== undefined && values.get(own) === id && (own === field || values.get(field) !== id)
  const holds = () => JSON.stringify(Object.values(record).filter(isRecord)).includes(`"id":"${id}"`)
  return isOwn && (['id', `${kind}id`].includes(field) || !holds())
}

const IS_ID = /(id|key|number)$/i

/** The names in a path to a field. What was moved by a `projectId` isn't in its former `project.name` any more. */
const namesIn = (path: string): string[] =>
  path
    .toLowerCase()
    .split(/(?:\[\d+\])?\./)
    .map(name => name.replace(/(?<=.)_?ids?$/, ''))

/** A field's name, however it is written. */
const plainly = (name: string): string => wordsInName(name).join('').replace(/s$/, '')

/** What a field such as `channel_id` holds, and what a tool such as `list_issues` is about. */
const lastWord = (name: string): string => plainly(wordsInName(name).filter(Boolean).at(-1) ?? '')

/** The one id that a short text such as “Draft created with ID: r-1” tells. */
function idOfNew(answer: string, tool: string): string | undefined {
  const [said, ...others] = answer.slice(0, 1000).matchAll(/(?:\b(\w{1,40}) )?\bID\b\W{1,3}([\w-]+)/gi)
  const [, word = 'with', id] = said ?? []
  const isNew = ['with', wordsInName(tool).at(-1)].includes(word.toLowerCase())
  return isNew && others.length === 0 && answer.length <= 1000 ? id : undefined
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
    const names = [...new Set(entry.map(([name]) => name))]
    const ids = names.filter(name => IS_ID.test(name))
    return names.length === entry.length && ids.length > 0 && ids.length < names.length
  })
  return isClear ? filled.map(entry => Object.fromEntries(entry)) : []
}

/** Records by all ids in them. */
function recordsById(data: unknown, found = new Map<string, Input[]>()) {
  if (!isRecord(data)) return found
  const ids = Object.entries(data).filter(([name, value]) => IS_ID.test(name) && !isRecord(value))
  for (const id of new Set(ids.map(([, value]) => String(value)))) {
    if (!found.get(id)?.push(data)) found.set(id, [data])
  }
  for (const value of Object.values(data)) recordsById(value, found)
  return found
}

/** The fields of a record without ids, which tell nobody anything. However long a stranger's name is, what follows stays in sight. */
const readableFields = (record: Input): ProposalDetail[] =>
  inputForUser({ ...record })
    .filter(({ label }) => !/^ids?$/.test(wordsInName(label).at(-1) ?? ''))
    .map(({ isWeighty, ...detail }) => detail)
