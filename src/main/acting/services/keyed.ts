/*
 * Reads from GitHub, Notion and Stripe with the user's key. Each service pairs its operations with
 * byWords, which picks one of them by words found in the request and gives its input. An operation
 * then asks one path of the service through askWithKey; issues are thinned of pull requests on the
 * way back, and Stripe's answers have their amounts rewritten with their currency.
 */
import { askWithKey } from '../../connections/index.ts'
import type { Input } from '../action.ts'
import { fields, type Operation, type Service, textIn } from './operation.ts'

/** These interfaces are only read here. What changes something there goes through the services' MCP servers. */
const reading = (
  name: string,
  description: string,
  run: (key: string, input: Input) => Promise<unknown>,
  inputSchema = fields({}),
): Operation => ({ name, description, effect: 'reads', inputSchema, run })

/** The first rule one of whose words occurs. */
const firstWith = (request: string, rules: readonly (readonly [name: string, ...words: string[]])[]) =>
  rules.find(([, ...words]) => words.some(word => request.toLowerCase().includes(word)))?.[0]

/**
 * Not anchored, so it finds the name inside a sentence: “issues of acme/site please” gives
 * acme/site.
 */
const REPOSITORY = /[\w.-]+\/[\w.-]+/

interface Issue {
  readonly pull_request?: object
}

/** GitHub lists pull requests among them. */
const withoutPullRequests = async (issues: Promise<readonly Issue[]>) =>
  (await issues).filter(issue => !issue.pull_request)

export const github: Service = {
  operations: [
    reading('list_repositories', "List the user's repositories, those changed last first", key =>
      askWithKey('github', key, '/user/repos?per_page=20&sort=updated'),
    ),
    reading(
      'list_issues',
      'List open issues: of one repository, or else those assigned to the user',
      (key, input) => {
        // Only the matched part goes into the path, so “acme/site?x=1” asks for acme/site. Without
        // a match the issues assigned to the user are listed.
        const repository = REPOSITORY.exec(textIn(input, 'repository'))?.[0]
        return withoutPullRequests(
          askWithKey(
            'github',
            key,
            repository
              ? `/repos/${repository}/issues?state=open&per_page=20`
              : '/issues?filter=assigned&state=open&per_page=20',
          ),
        )
      },
      fields({}, { repository: 'As owner/name' }),
    ),
    reading('get_user', 'Tell who the signed-in user is', key => askWithKey('github', key, '/user')),
  ],
  // The order of the rules decides: a request with both “repo” and “issue” in it lists
  // repositories.
  byWords: ({ request }) => ({
    name:
      firstWith(request, [
        ['list_repositories', 'repo'],
        ['list_issues', 'issue'],
      ]) ?? 'get_user',
    input: { repository: REPOSITORY.exec(request)?.[0] },
  }),
}

export const notion: Service = {
  operations: [
    reading(
      'search',
      'Find pages and databases by their titles; without a query, list them',
      (key, input) => {
        // An empty query is left out of the body altogether.
        const query = textIn(input, 'query')
        return askWithKey('notion', key, '/v1/search', { page_size: 20, ...(query && { query }) })
      },
      fields({}, { query: 'Words of the title' }),
    ),
    reading('get_user', 'Tell who is connected', key => askWithKey('notion', key, '/v1/users/me')),
  ],
  // The request's words are not passed on as a query, so a search chosen here lists everything.
  byWords: ({ request }) => ({
    name: firstWith(request, [['search', 'page', 'database', 'search']]) ?? 'get_user',
    input: {},
  }),
}

/** Those that have no smaller unit, or a thousand of them. All others have a hundred. */
const DIGITS = {
  0: /^(bif|clp|djf|gnf|jpy|kmf|krw|mga|pyg|rwf|vnd|vuv|xaf|xof|xpf)$/i,
  3: /^(bhd|jod|kwd|omr|tnd)$/i,
}
/**
 * The first two match anywhere in a name, as in amount_due or subtotal; the last two only as the
 * whole name.
 */
const MONEY = /amount|total|^(balance|tax)$/

/** Stripe counts money in its smallest unit, which would be read as a hundred times as much. */
function withMoney(data: unknown): unknown {
  if (Array.isArray(data)) return data.map(withMoney)
  if (typeof data !== 'object' || data === null) return data
  // Each object is read by its own currency. One without it keeps its numbers as they are, even
  // inside an object that has one.
  const currency = 'currency' in data && typeof data.currency === 'string' ? data.currency : ''
  const digits = DIGITS[0].test(currency) ? 0 : DIGITS[3].test(currency) ? 3 : 2
  // With usd, 1999 becomes “19.99 USD”; with jpy, 500 becomes “500 JPY”; with kwd, 1500 becomes
  // “1.500 KWD”.
  return Object.fromEntries(
    Object.entries(data).map(([name, value]) => [
      name,
      currency && typeof value === 'number' && MONEY.test(name)
        ? `${(value / 10 ** digits).toFixed(digits)} ${currency.toUpperCase()}`
        : withMoney(value),
    ]),
  )
}

const askStripe = async (key: string, path: string) => withMoney(await askWithKey('stripe', key, path))

/**
 * The word serves as both name and path, so it must be spelled as in Stripe's paths, and byWords
 * must use the same names.
 */
const listed = (what: string) =>
  reading(`list_${what}`, `List the newest ${what}`, key => askStripe(key, `/v1/${what}?limit=20`))

export const stripe: Service = {
  operations: [
    ...['customers', 'charges', 'subscriptions', 'invoices'].map(listed),
    reading('get_balance', 'Tell the balance of the account', key => askStripe(key, '/v1/balance')),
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
