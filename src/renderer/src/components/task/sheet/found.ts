/** One thing of which a service has told, such as a mail. */
export interface Found {
  readonly title: string
  readonly facts: readonly (readonly [name: string, value: string])[]
  /** Where the user sees it at the service. */
  readonly link?: string
}

type Fields = Readonly<Record<string, unknown>>

/** What a service has answered, for people; null for an answer that is text. Its data as a whole are in the artifact. */
export function foundIn(text: string): Found[] | null {
  const data = parsed(text)
  if (typeof data !== 'object' || data === null) return null
  return listIn(data).map(found)
}

function parsed(text: string): unknown {
  try {
    return /^\s*[[{]/.test(text) ? JSON.parse(text) : null
  } catch {
    return null
  }
}

/** Services put their lists under names of their own, beside a few fields on the page. */
function listIn(data: object): readonly unknown[] {
  if (Array.isArray(data)) return data
  const lists = Object.values(data).filter(value => Array.isArray(value) && value.every(isFields))
  const [list] = lists
  const isList = lists.length === 1 && !TITLES.some(name => name in data)
  return list && isList ? list : [data]
}

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const TITLES = [
  'subject',
  'title',
  'summary',
  'displayName',
  'full_name',
  'name',
  'login',
  'description',
  'id',
]
const LINKS = ['html_url', 'webViewLink', 'htmlLink', 'webUrl', 'webLink', 'url']
/** What means something to programs only. */
const TECHNICAL = /(^|_)(ids?|url|sha|etag|kind|object|type|odata.*)$|(Id|Url|Link|Key|Etag|HTML)$|@/
const MOST_FACTS = 6

function found(item: unknown): Found {
  if (!isFields(item)) return { title: [item].flat().map(inWords).filter(Boolean).join(' · '), facts: [] }
  const titled = TITLES.find(name => inWords(item[name]))
  const link = LINKS.map(name => item[name]).find(isAddress)
  const facts = Object.entries(item)
    .filter(([name]) => name !== titled && !TECHNICAL.test(name))
    .map(([name, value]) => [nameOf(name), inWords(value)] as const)
    .filter(([, value]) => value)
  // A title deep within, as some services have it.
  const title = /"plain_text":"([^"]+)"/.exec(JSON.stringify(item))?.[1] ?? inWords(item[titled ?? ''])
  return { title, facts: facts.slice(0, MOST_FACTS), link }
}

const isAddress = (value: unknown): value is string =>
  typeof value === 'string' && /^https:\/\//.test(value) && URL.canParse(value)

/** "updated_at" and "modifiedTime" as people write them. */
const nameOf = (name: string): string =>
  name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replaceAll('_', ' ')
    .toLowerCase()

/** Empty for what is empty, or can't be said in a line. */
function inWords(value: unknown): string {
  if (typeof value === 'string' || typeof value === 'number') return String(value)
  if (value === true) return 'yes'
  if (Array.isArray(value)) return value.map(inWords).filter(Boolean).join(', ')
  if (!isFields(value)) return ''
  const [first] = ['displayName', 'name', 'login', 'email', 'dateTime', 'date']
    .map(name => value[name])
    .filter(Boolean)
  return typeof first === 'string' ? first : ''
}
