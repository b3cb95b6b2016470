import { ExplainedError } from '../../../frame/errors/index.ts'
import { fold } from '../../../frame/text/index.ts'
import { askWithKey, inUtc, readPages, toldAs } from '../../../services/connections/index.ts'
import type { Input } from '../action.ts'
import {
  HOW_MANY,
  howManyToRead,
  type Operation,
  type Service,
  textFieldsSchema,
  textOfField,
} from './operation.ts'

/** An operation that reads something. A service with a key can have others beside these, which change something. */
const reading = (
  name: string,
  description: string,
  run: (key: string, input: Input) => Promise<unknown>,
  inputSchema = textFieldsSchema({}),
): Operation => ({ name, description, effect: 'reads', inputSchema, run })

/** The name of the first rule that has a word of the request. */
const firstWith = (request: string, rules: readonly (readonly [name: string, ...words: string[]])[]) =>
  rules.find(([, ...words]) => words.some(word => request.toLowerCase().includes(word)))?.[0]

const REPOSITORY = /(?:github\.com\/)?([\w.-]+\/[\w.-]+)/

interface Repository {
  readonly name?: string
  readonly full_name?: string
}

/** A repository as owner/name. People leave out the owner. */
async function repositoryIn(key: string, given: string): Promise<string | undefined> {
  const [, whole] = REPOSITORY.exec(given) ?? []
  if (whole || !given) return whole
  const { entries } = await readPages(Infinity, page =>
    pageOfGitHub<Repository>(key, '/user/repos?sort=updated', page),
  )
  const same = entries.filter(({ name = '' }) => fold(name) === fold(given)).map(each => each.full_name ?? '')
  if (same.length === 1) return same[0]
  throw new ExplainedError(
    same.length > 1
      ? `“${given}” could be any of these: ${same.join(', ')}. Say which one.`
      : `There is no repository “${given}” among yours. Name it with its owner, as in owner/${given}, or none for all that is assigned to you.`,
  )
}

interface Issue {
  readonly pull_request?: object
}

/** The largest page at GitHub. Pages are numbered, and only a header says whether there is another one. */
const GITHUB_PAGE = 100

async function pageOfGitHub<T>(key: string, path: string, page = '1') {
  const where = `${path}&per_page=${GITHUB_PAGE}&page=${page}`
  const entries = await askWithKey<readonly T[]>('github', key, where)
  return { entries, next: entries.length < GITHUB_PAGE ? undefined : String(Number(page) + 1) }
}

/** Addresses of GitHub's interface, which only programs open. */
const OF_INTERFACE = /^https:\/\/api\.github\.com\//

const isEmpty = (value: unknown): boolean =>
  value === null || value === '' || (typeof value === 'object' && Object.keys(value).length === 0)

/** An entry without what says nothing to people. A small model would see two or three issues of twenty. */
function withoutEmpty<T>(entry: T): T {
  if (Array.isArray(entry)) return entry.map(withoutEmpty) as T
  if (typeof entry !== 'object' || entry === null) return entry
  const told = Object.entries(entry)
    .map(([name, value]) => [name, withoutEmpty(value)] as const)
    .filter(([name, value]) => name !== 'node_id' && !isEmpty(value) && !OF_INTERFACE.test(String(value)))
  return Object.fromEntries(told) as T
}

/** Reads a list of GitHub. Issues and pull requests come in the same list. */
async function listOfGitHub(key: string, path: string, input: Input) {
  const listed = await readPages(howManyToRead(input, 'howMany'), async page => {
    const { entries, next } = await pageOfGitHub<Issue>(key, path, page)
    return { entries: entries.filter(issue => !issue.pull_request).map(withoutEmpty), next }
  })
  return toldAs('data', listed)
}

export const github: Service = {
  operations: [
    reading(
      'list_repositories',
      "List the user's repositories, those changed last first",
      (key, input) => listOfGitHub(key, '/user/repos?sort=updated', input),
      textFieldsSchema({}, { howMany: HOW_MANY }),
    ),
    reading(
      'list_issues',
      'List open issues: of one repository, or else those assigned to the user',
      async (key, input) => {
        const repository = await repositoryIn(key, textOfField(input, 'repository'))
        const path = repository
          ? `/repos/${repository}/issues?state=open`
          : '/issues?filter=assigned&state=open'
        return listOfGitHub(key, path, input)
      },
      textFieldsSchema({}, { repository: 'As owner/name, or its name alone', howMany: HOW_MANY }),
    ),
    reading('get_user', 'Tell who the signed-in user is', async key =>
      withoutEmpty(await askWithKey('github', key, '/user')),
    ),
  ],
  byWords: ({ request }) => ({
    name:
      firstWith(request, [
        ['list_repositories', 'repo'],
        ['list_issues', 'issue'],
      ]) ?? 'get_user',
    input: { repository: REPOSITORY.exec(request)?.[1] },
  }),
}

interface NotionPage {
  readonly results: readonly object[]
  readonly next_cursor?: string | null
}

/** The largest page at Notion and Stripe. */
const LARGEST_PAGE = 100

export const notion: Service = {
  operations: [
    reading(
      'search',
      'Find pages and databases by their titles; without a query, list them',
      async (key, input) => {
        const [query, most] = [textOfField(input, 'query'), howManyToRead(input, 'howMany')]
        const listed = await readPages(most, async start_cursor => {
          const asked = { page_size: Math.min(most, LARGEST_PAGE), start_cursor, ...(query && { query }) }
          const page = await askWithKey<NotionPage>('notion', key, '/v1/search', asked)
          return { entries: page.results, next: page.next_cursor }
        })
        return toldAs('results', listed)
      },
      textFieldsSchema({}, { query: 'Words of the title', howMany: HOW_MANY }),
    ),
    reading('get_user', 'Tell who is connected', key => askWithKey('notion', key, '/v1/users/me')),
  ],
  byWords: ({ request }) => ({
    name: firstWith(request, [['search', 'page', 'database', 'search']]) ?? 'get_user',
    input: {},
  }),
}

/** Currencies without a smaller unit, or with one of a thousandth. All others have hundredths. */
const DIGITS = {
  0: /^(bif|clp|djf|gnf|jpy|kmf|krw|mga|pyg|rwf|vnd|vuv|xaf|xof|xpf)$/i,
  3: /^(bhd|jod|kwd|omr|tnd)$/i,
}
const MONEY = /^(?!.*count$).*(amount|total)|(^|_)balance$|^tax$/
const MOMENT = /^(created|start|end|next_payment_attempt|billing_cycle_anchor)$|_(at|date|start|end)$/

/**
 * Stripe's entries as people read them. It gives money in the smallest unit, such as cents, and times in seconds. The taxes of an
 * invoice have its currency.
 */
function readable(data: unknown, around = '', isMoney = false): unknown {
  if (Array.isArray(data)) return data.map(each => readable(each, around))
  if (typeof data !== 'object' || data === null) return data
  const currency = 'currency' in data && typeof data.currency === 'string' ? data.currency : around
  return Object.fromEntries(
    Object.entries(data).map(([name, value]) => [
      name,
      currency && (isMoney || MONEY.test(name)) && isNumber(name, value)
        ? moneyOf(Number(value), currency)
        : typeof value === 'number' && MOMENT.test(name)
          ? new Date(value * 1000).toISOString()
          : // A balance by where it comes from, such as cards.
            readable(value, currency, name === 'source_types'),
    ]),
  )
}

/** Parts of the smallest unit, such as half a cent for each call, are written as text. */
const isNumber = (name: string, value: unknown): boolean =>
  typeof value === 'number' || (name.endsWith('_decimal') && typeof value === 'string' && value !== '')

function moneyOf(value: number, currency: string): string {
  const digits = DIGITS[0].test(currency) ? 0 : DIGITS[3].test(currency) ? 3 : 2
  const written = { useGrouping: false, minimumFractionDigits: digits, maximumFractionDigits: 15 }
  return `${(value / 10 ** digits).toLocaleString('en', written)} ${currency.toUpperCase()}`
}

interface StripePage {
  readonly data: readonly { readonly id: string }[]
  readonly has_more?: boolean
}

const SPAN = { from: 'The first day, such as 2026-03-04', to: 'The last day, such as 2026-03-10' }

/** The time span as Stripe wants it, in seconds. If it ends with a day, that is included. */
function createdIn(input: Input): readonly string[] {
  const [from, to] = [textOfField(input, 'from'), textOfField(input, 'to')]
  const seconds = (time: string) => Math.floor(Date.parse(inUtc(time).dateTime) / 1000)
  const end = /^\d{4}-\d\d-\d\d$/.test(to) ? `${to}T24:00` : to
  return [...(from ? [`created[gte]=${seconds(from)}`] : []), ...(to ? [`created[lt]=${seconds(end)}`] : [])]
}

/** Stripe leaves out those that have ended, unless it is asked for them. Others are cancelled, and go on until then. */
const OF_SUBSCRIPTIONS = {
  from: 'The first day on which they began, whenever they were cancelled, such as 2026-03-04',
  to: 'The last day on which they began',
  status:
    'Always “all” where it matters who has cancelled: canceled_at tells when. When absent, those that have ended are missing',
}

const listed = (what: string) =>
  reading(
    `list_${what}`,
    `List the newest ${what}, or those of a span of time`,
    async (key, input) => {
      const status = what === 'subscriptions' ? textOfField(input, 'status') : ''
      const chosen = [...createdIn(input), ...(status ? [`status=${encodeURIComponent(status)}`] : [])]
      const most = howManyToRead(input, 'howMany', chosen.length > 0)
      const found = await readPages(most, async last => {
        const query = [
          `limit=${Math.min(most, LARGEST_PAGE)}`,
          ...chosen,
          ...(last ? [`starting_after=${last}`] : []),
        ]
        const page = await askWithKey<StripePage>('stripe', key, `/v1/${what}?${query.join('&')}`)
        return {
          entries: page.data.map(withoutEmpty),
          next: page.has_more ? page.data.at(-1)?.id : undefined,
        }
      })
      return readable(toldAs('data', found))
    },
    textFieldsSchema({}, { ...(what === 'subscriptions' ? OF_SUBSCRIPTIONS : SPAN), howMany: HOW_MANY }),
  )

export const stripe: Service = {
  operations: [
    ...['customers', 'charges', 'subscriptions', 'invoices'].map(listed),
    reading('get_balance', 'Tell the balance of the account', async key =>
      readable(await askWithKey('stripe', key, '/v1/balance')),
    ),
  ],
  byWords: ({ request }) => ({
    name:
      firstWith(request, [
        ['list_customers', 'customer'],
        ['list_charges', 'charge', 'payment'],
        ['list_subscriptions', 'subscription'],
        ['list_invoices', 'invoice'],
      ]) ?? 'get_balance',
    input: {},
  }),
}
