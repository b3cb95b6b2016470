/*
 * Answers HTTP requests as Microsoft's sign-in and the Graph API, from plain arrays in memory.
 * Every request enters through one callback: the two sign-in paths go to `signIn`, and the rest
 * need the grant that `signIn` finds for the request. The handlers that read filter and sort an
 * array and leave the paging to `list`, while `single`, `create` and `send` change the arrays in
 * place. The caller gets those same arrays, so a test can fill them before a request and inspect
 * them afterwards.
 */
import type { AddressName } from '../../src/main/frame/addresses/index.ts'
import { type Refusals, signInAt } from './accounts.ts'
import { serve } from './serve.ts'

const said = (code: number, reason: string) => `AADSTS${code}: ${reason}\r\nTrace ID: 0a1b\r\nTimestamp: now`

/**
 * The last two share a status and an error code, so only the number in the description tells a bad
 * code from a dead refresh token.
 */
const REFUSALS: Refusals = {
  noSecret: [401, 'invalid_client', said(7000218, 'The request body must contain client_secret.')],
  wrongSecret: [401, 'invalid_client', said(7000215, 'Invalid client secret provided.')],
  badCode: [400, 'invalid_grant', said(70008, 'The provided authorization code has expired.')],
  deadToken: [400, 'invalid_grant', said(700082, 'The refresh token has expired due to inactivity.')],
}

/**
 * `view` compares the times as text, so they must share one format and one zone to sort properly.
 */
interface CalendarEvent {
  readonly id: string
  readonly subject?: string
  readonly start: { readonly dateTime: string; readonly timeZone?: string }
  readonly end: { readonly dateTime: string; readonly timeZone?: string }
}

/**
 * The time is compared as text, so all mails need the same ISO format. A missing `isRead` counts
 * as unread.
 */
interface Mail {
  readonly id: string
  readonly receivedDateTime: string
  readonly isDraft?: boolean
  readonly isRead?: boolean
  readonly from?: object
  readonly subject?: string
  readonly parentFolderId?: string
}

interface Recipient {
  readonly emailAddress?: { readonly address?: string }
}

/**
 * Without `folder`, a file lies in the root and is listed there. The search finds it in either
 * case.
 */
interface File {
  readonly name: string
  readonly folder?: string
  readonly '@microsoft.graph.downloadUrl'?: string
}

const isOutside = ({ folder }: File) => folder === undefined

/**
 * Microsoft with its sign-in, the user's profile, their mail and their events. It refuses what the real one refuses.
 */
export async function startMicrosoft() {
  const signIn = signInAt({
    takesSilently: true,
    refusals: REFUSALS,
    renews: true,
    named: scope => (scope.includes('.') ? `https://graph.microsoft.com/${scope}` : scope),
  })
  const mails: Mail[] = []
  const sent: object[] = []
  // Only a GET of `/me/events` reads this list. Creating, changing and viewing events work on
  // `calendar` instead.
  const events: object[] = []
  /** The files of OneDrive. */
  const files: File[] = []
  /** The events. Their times are in UTC, as in `{ dateTime: '2026-03-04T09:00:00.0000000', timeZone: 'UTC' }`. */
  const calendar: CalendarEvent[] = []

  function list(all: readonly object[], page: URL): Response {
    const from = Number(page.searchParams.get('$skip') ?? 0)
    const to = from + Number(page.searchParams.get('$top') ?? 10)
    // The link is a copy of the current address, so `$top`, `$filter` and `$select` carry over to
    // the next page. With 25 entries and `$top=10`, the links skip 10 and then 20; the third page
    // has none, as 30 isn't below 25.
    const next = new URL(page)
    next.searchParams.set('$skip', String(to))
    const more = to < all.length && { '@odata.nextLink': next.href }
    const wanted = page.searchParams.get('$select')?.split(',')
    const told = (each: object) =>
      Object.fromEntries(Object.entries(each).filter(([name]) => !wanted || ['id', ...wanted].includes(name)))
    return Response.json({ value: all.slice(from, to).map(told), ...more })
  }

  /** The mails. Without the header, their ids change when they are moved to another folder. */
  function received({ headers }: Request, page: URL): Response {
    const isLasting = headers.get('prefer')?.includes('IdType="ImmutableId"')
    const filter = page.searchParams.get('$filter') ?? ''
    const order = page.searchParams.get('$orderby')
    // The filter isn't parsed as a whole; three patterns pick out what is supported. An absent
    // part becomes an empty text, which every mail passes, or undefined for `isRead`.
    const [, since = ''] = /receivedDateTime ge (\S+)/.exec(filter) ?? []
    const [, from = ''] = /from\/emailAddress\/address eq '(.+?)'/.exec(filter) ?? []
    const [, wasRead] = /isRead eq (true|false)/.exec(filter) ?? []
    // With an order, the filter has to begin with the property that sorts. Thus `isRead eq false`
    // ordered by `receivedDateTime` is refused, but passes if a condition on `receivedDateTime`
    // comes before it.
    const isUnsortable = !filter.startsWith(order?.split(' ')[0] ?? '') || filter.includes('contains(')
    if (filter && order && isUnsortable) {
      return refused(400, 'InefficientFilter', 'The restriction or sort order is too complex.')
    }
    // The default is a pair of quotes, so that a missing search passes the syntax check below and
    // yields no words.
    const search = page.searchParams.get('$search') ?? '""'
    if (!/^"([^"\\]|\\.)*"$/.test(search))
      return refused(400, 'ErrorInvalidSearch', 'Syntax error in $search.')
    // A word before a colon is dropped, since the lookahead wants a space, quote, backslash or the
    // end: `"subject:Lunch plan"` gives `lunch` and `plan`. Each must then occur somewhere in the
    // mail's JSON.
    const words = search.toLowerCase().match(/[^\s":\\]+(?=[\s"\\]|$)/g) ?? []
    // The first filter makes a new array, so sorting leaves `mails` alone. A filter without an
    // order puts the oldest first; with neither, the order of `mails` stays.
    const found = mails
      .filter(({ receivedDateTime, isDraft }) => receivedDateTime >= since && !isDraft)
      .filter(mail => JSON.stringify(mail.from ?? '').includes(from))
      .filter(({ isRead = false }) => wasRead === undefined || String(isRead) === wasRead)
      .sort((a, b) =>
        filter && !order?.endsWith('desc')
          ? a.receivedDateTime.localeCompare(b.receivedDateTime)
          : order
            ? b.receivedDateTime.localeCompare(a.receivedDateTime)
            : 0,
      )
      .filter(mail => words.every(word => JSON.stringify(mail).toLowerCase().includes(word)))
    // Without the header, each listing makes up new ids. `single` looks for the stored id, so it
    // answers 404 to these.
    return list(isLasting ? found : found.map(mail => ({ ...mail, id: `${mail.id}-${Math.random()}` })), page)
  }

  /**
   * The events within a time span. Those that end as it begins are included. If no order is given, the latest come
   * first.
   */
  function view(page: URL): Response {
    const [from, to] = ['startDateTime', 'endDateTime'].map(name => page.searchParams.get(name))
    if (!from || !to) {
      const error = { code: 'ErrorInvalidParameter', message: `The parameter 'startDateTime' is missing.` }
      return Response.json({ error }, { status: 400 })
    }
    // Cutting to 19 characters drops fractions and a `Z`, so an end of `09:00:00.0000000` equals a
    // start of `09:00:00Z` and the event is included.
    const found = calendar
      .filter(({ start, end }) => start.dateTime < to && end.dateTime.slice(0, 19) >= from.slice(0, 19))
      .sort((a, b) => b.start.dateTime.localeCompare(a.start.dateTime))
    // The mere presence of `$orderby` turns the list to earliest first; its value isn't read.
    return list(page.searchParams.has('$orderby') ? found.reverse() : found, page)
  }

  /** Reads, changes or deletes a mail or an event. */
  async function single({ method }: Request, kind: string, id: string, body: object): Promise<Response> {
    const all: { readonly id: string }[] = kind === 'messages' ? mails : calendar
    // The id comes from the path still percent-encoded. If nothing matches, the index is -1, which
    // reads as undefined and leads to the 404.
    const at = all.findIndex(each => each.id === decodeURIComponent(id))
    const found = all[at]
    if (!found) return refused(404, 'ErrorItemNotFound', 'The specified object was not found in the store.')
    if (method === 'DELETE') all.splice(at, 1)
    if (method === 'DELETE') return new Response(null, { status: 204 })
    // The merge is shallow: a new `start` replaces the old one whole, with its time zone. For a
    // GET the body is empty, so nothing changes.
    const changed = { ...found, ...body }
    // This comes before storing, so a refused change leaves the event as it was. Mails without a
    // `start` skip it.
    if ('start' in changed && !isInOrder(changed as CalendarEvent)) {
      return refused(400, 'ErrorPropertyValidationFailure', 'At least one property failed validation.')
    }
    all[at] = changed
    return Response.json(changed)
  }

  /** Adds a draft or an event. */
  function create(kind: string, body: object): Response {
    const all: object[] = kind === 'messages' ? mails : calendar
    const { isOnlineMeeting, onlineMeetingProvider } = body as Readonly<Record<string, unknown>>
    const hasCall = isOnlineMeeting === true && onlineMeetingProvider === 'teamsForBusiness'
    // The body is spread last, so its fields win over the id and the draft mark set here.
    const made = {
      ...(hasCall && { onlineMeeting: { joinUrl: 'https://teams.example/1' } }),
      id: `${kind}-${all.length}`,
      ...(kind === 'messages' && { isDraft: true }),
      ...body,
    }
    all.push(made)
    return Response.json(made, { status: 201 })
  }

  /** Sends a mail. Recipients have to be records, and plain addresses are ignored. */
  function send({ message }: { message?: Readonly<Record<string, Recipient[] | null>> }) {
    if (!message) return refused(400, 'ErrorInvalidParameter', 'The parameter Message is missing.')
    // Defaults replace only missing lists, not null. A null `ccRecipients` is therefore refused
    // next, while a null `toRecipients` counts as having no recipient.
    const { toRecipients, ccRecipients = [], bccRecipients = [] } = message
    if (!ccRecipients || !bccRecipients) {
      return refused(400, 'RequestBodyRead', 'A null value was found for a property that can’t have one.')
    }
    const all = [...ccRecipients, ...bccRecipients, ...(toRecipients ?? [])]
    // One entry without an address in a record, such as a plain text, gets the whole mail refused,
    // and nothing is added to `sent`.
    if (!toRecipients?.length || !all.every(each => each.emailAddress?.address?.includes('@'))) {
      return refused(400, 'ErrorInvalidRecipients', 'At least one recipient is not valid.')
    }
    sent.push(message)
    return new Response(null, { status: 202 })
  }

  const url = await serve(async request => {
    const page = new URL(request.url)
    if (page.pathname === '/common/oauth2/v2.0/authorize') return signIn.consent(page)
    if (page.pathname === '/common/oauth2/v2.0/token') return signIn.tokens(request)
    const grant = signIn.grantOf(request)
    const isReading = request.method === 'GET'
    if (grant && isReading && page.pathname === '/v1.0/me/messages') return received(request, page)
    if (grant && isReading && page.pathname === '/v1.0/me/events') return list(events, page)
    if (grant && page.pathname === '/v1.0/me/calendarView') return view(page)
    if (grant && page.pathname === '/v1.0/me/drive/root/children') return list(files.filter(isOutside), page)
    const [, wanted] =
      /^\/v1\.0\/me\/drive\/root\/search\(q='(.+)'\)$/.exec(decodeURIComponent(page.pathname)) ?? []
    if (grant && wanted)
      return list(
        files.filter(file => file.name.toLowerCase().includes(wanted.toLowerCase())),
        page,
      )
    if (grant && page.pathname === '/v1.0/me/mailFolders/deleteditems') return Response.json({ id: 'bin' })
    if (grant && page.pathname === '/v1.0/me/mailFolders/junkemail') return Response.json({ id: 'junk' })
    // biome-ignore lint/suspicious/noExplicitAny: each path has a body of its own
    const body: any = ['POST', 'PATCH'].includes(request.method) && grant ? await request.json() : {}
    if (grant && page.pathname === '/v1.0/me/sendMail') return send(body)
    // GETs of both lists have returned by now, so a kind without an id means adding an entry.
    const [, kind = '', id = ''] = /^\/v1\.0\/me\/(messages|events)(?:\/([^/]+))?$/.exec(page.pathname) ?? []
    if (grant && id) return single(request, kind, id, body)
    if (grant && kind) return create(kind, body)
    // Requests without a grant fall through every check above to this 401, and so do unknown paths
    // with one.
    if (!grant || page.pathname !== '/v1.0/me') {
      const error = { code: 'InvalidAuthenticationToken', message: 'Access token has expired.' }
      return Response.json({ error }, { status: 401 })
    }
    // This is a personal account without mail.
    const { email, name } = grant.account
    return Response.json({ mail: null, userPrincipalName: email, displayName: name })
  })
  return {
    ...signIn,
    mails,
    sent,
    events,
    files,
    calendar,
    addresses: {
      'microsoft-sign-in': url,
      'microsoft-graph': url,
    } satisfies Partial<Record<AddressName, string>>,
  }
}

const refused = (status: number, code: string, message: string) =>
  Response.json({ error: { code, message } }, { status })

/**
 * Equal times are refused too, and so are unreadable ones, since comparing with NaN gives false.
 */
const isInOrder = ({ start, end }: CalendarEvent) => momentOf(start) < momentOf(end)

/** Other zones than that of Greenwich are those of this computer. */
const momentOf = ({ dateTime, timeZone = 'UTC' }: CalendarEvent['start']) =>
  Date.parse(timeZone === 'UTC' && /T[\d:.]+$/.test(dateTime) ? `${dateTime}Z` : dateTime)
