import { inFull } from '../../../lib/wording.ts'

/** One entry in the answer of a service, such as a mail. */
export interface Found {
  readonly title: string
  readonly facts: readonly (readonly [name: string, value: string])[]
  /** The address at which the user can see it in the service. */
  readonly link?: string
}

type Fields = Readonly<Record<string, unknown>>

/** The answer of a service in a form for people; null if it is only text. Its full data is in the artifact. */
export function foundIn(text: string): Found[] | null {
  // With two accounts at a service, the last line says which one it was.
  const [, answer = text, account] = /^(.*)\n\nAccount: (.+)$/s.exec(text) ?? []
  // If several things were done, there is an answer for each, with an empty line before the next one.
  const answers = parsed([answer]) ?? parsed(answer.split('\n\n'))
  const all = answers?.flatMap(foundInAnswer) ?? null
  if (!all || !account) return all
  return [...all, { title: all.length > 0 ? '' : 'Nothing found', facts: [['account', account]] }]
}

function parsed(texts: readonly string[]): object[] | null {
  try {
    const answers = texts.map(text => JSON.parse(text))
    return answers.every(answer => typeof answer === 'object' && answer !== null) ? answers : null
  } catch {
    return null
  }
}

function foundInAnswer(data: object): Found[] {
  const all = listIn(data).map(found)
  const told = all.filter(({ title, facts }) => title || facts.length > 0)
  if (all.length === 0 || told.length > 0) return told
  return [{ title: 'Done', facts: [], link: all[0]?.link }]
}

const LISTS = ['items', 'value', 'results', 'data', 'files', 'messages', 'threads', 'conferenceRecords']

/** The list in an answer. Services have different names for it, and put a few other fields beside it. */
function listIn(data: object): readonly unknown[] {
  if (Array.isArray(data)) return data
  const usual = LISTS.map(name => (data as Fields)[name]).find(Array.isArray)
  if (usual) return usual
  const [list, ...others] = Object.values(data).filter(value => Array.isArray(value) && value.every(isFields))
  const isList = others.length === 0 && !TITLES.some(name => name in data)
  return list && isList ? list : [data]
}

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const TITLES = ['subject', 'title', 'summary', 'displayName', 'full_name', 'name', 'login', 'description']
const LINKS = ['html_url', 'webViewLink', 'htmlLink', 'webUrl', 'webLink', 'url']
/** Names of fields that only mean something to programs. */
const TECHNICAL =
  /(^|_)(ids?|url|sha|etag|kind|object|type|livemode|odata.*)$|(Id|Ids|Url|Link|Key|Etag|HTML|Type)$|^(created|sent)DateTime$|@/
/** Fields that are shown first, since people look for them. */
const FIRST = [
  'from',
  'start',
  'end',
  'date',
  'receivedDateTime',
  'state',
  'status',
  'amount',
  'currency',
  'email',
  'body',
  'text',
  'bodyPreview',
]
const MOST_FACTS = 6

function found(item: unknown): Found {
  if (!isFields(item)) return { title: [item].flat().map(inWords).filter(Boolean).join(' · '), facts: [] }
  const titled = TITLES.find(name => inWords(item[name]))
  const link = LINKS.map(name => item[name]).find(isAddress)
  const facts = Object.entries(item)
    .filter(([name]) => name !== titled && name !== 'properties' && !TECHNICAL.test(name))
    .sort(([a], [b]) => rankOf(a) - rankOf(b))
    .map(([name, value]) => [nameOf(name), inWords(name === 'created' ? momentOf(value) : value)] as const)
    .filter(([, value]) => value)
  return {
    title: titled ? inWords(item[titled]) : titleWithin(item),
    facts: facts.slice(0, MOST_FACTS),
    link,
  }
}

/** Finds a title among an entry's properties, where some services have it. */
function titleWithin({ properties }: Fields): string {
  if (!isFields(properties)) return ''
  const [, text] = /"plain_text":("(?:[^"\\]|\\.)*")/.exec(JSON.stringify(properties)) ?? []
  return text ? JSON.parse(text) : inWords(properties.title)
}

const isAddress = (value: unknown): value is string =>
  typeof value === 'string' && /^https:\/\//.test(value) && URL.canParse(value)

const rankOf = (name: string): number => (FIRST.includes(name) ? FIRST.indexOf(name) : FIRST.length)

/** A field's name as people write it, such as that of "updated_at" or "modifiedTime". */
const nameOf = (name: string): string =>
  name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replaceAll('_', ' ')
    .toLowerCase()

/** A time as text. Some services give it in seconds. */
const momentOf = (value: unknown): unknown =>
  typeof value === 'number' ? new Date(value * 1000).toISOString() : value

const MARKUP = /^\s*<(!|\w+[\s>])/
const MOMENT = /^(\d{4}-\d\d-\d\dT\d\d:\d\d|[A-Z][a-z]{2}, \d{1,2} [A-Z][a-z]{2} \d{4} \d)/

/** A value in words. Empty if it says nothing to people. */
function inWords(value: unknown): string {
  if (typeof value === 'string' && MARKUP.test(value)) return ''
  if (typeof value === 'string') return MOMENT.test(value) ? inFull(value) : value.trim()
  if (typeof value === 'number') return String(value)
  if (value === true) return 'yes'
  if (Array.isArray(value)) return value.map(inWords).filter(Boolean).join(', ')
  if (!isFields(value)) return ''
  const named = ['displayName', 'name', 'login', 'email', 'dateTime', 'lastDay', 'date'].find(
    name => value[name],
  )
  if (named) return inWords(value[named])
  const parts = Object.entries(value)
    .filter(([name]) => !TECHNICAL.test(name))
    .map(([name, part]) => [nameOf(name), inWords(part)] as const)
    .filter(([, part]) => part)
  return parts.map(([name, part]) => (parts.length > 1 ? `${name} ${part}` : part)).join(', ')
}
