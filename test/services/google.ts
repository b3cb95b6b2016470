/*
 * Answers HTTP requests the way Google's sign-in, Gmail and file products do, with all state held
 * in memory for one call of startGoogle. Each request passes the sign-in paths, the interface
 * descriptions, the token check, the scope check, a scripted refusal and the read quota, in that
 * order. What remains goes either to the mail handler here or to googleFiles, whose Refusal errors
 * become error answers. Callers fill the returned collections to set the scene, and read written
 * to see which mails and drafts came in. Refusals and quotas are set through refuse and allow
 * before the request they are meant for.
 */
import type { AddressName } from '../../src/main/frame/addresses/index.ts'
import { scripted } from '../scripted.ts'
import { type Refusals, signInAt } from './accounts.ts'
import { googleFiles, Refusal } from './googleFiles.ts'
import { serve } from './serve.ts'

/**
 * The const assertion keeps this a tuple, so that spreading it below still gives a status, a code
 * and a text in fixed places.
 */
const BAD_GRANT = [400, 'invalid_grant'] as const
const REFUSALS: Refusals = {
  noSecret: [400, 'invalid_request', 'client_secret is missing.'],
  wrongSecret: [401, 'invalid_client', 'The provided client secret is invalid.'],
  badCode: [...BAD_GRANT, 'Malformed auth code.'],
  deadToken: [...BAD_GRANT, 'Token has been expired or revoked.'],
}

/** A mail as Gmail stores it. */
export interface Mail {
  /**
   * Must consist of the digits 0-9 and a-f in lower case, or the mail handler refuses to look it
   * up.
   */
  readonly id: string
  /** Only where several mails are in one thread, the oldest first. */
  readonly threadId?: string
  readonly labelIds?: readonly string[]
  readonly snippet?: string
  /** When the mail has arrived, in milliseconds as text. If absent, it always counts as new. */
  readonly internalDate?: string
  readonly payload: object
}

const USERINFO = ['email', 'profile']

/** By product: the scope that it needs. */
const SCOPES: Readonly<Record<string, RegExp>> = {
  gmail: /gmail|mail\.google/,
  docs: /documents|drive/,
  sheets: /spreadsheets|drive/,
  slides: /presentations|drive/,
  drive: /drive/,
  calendar: /calendar/,
}

/** Google with its sign-in, its mail and other products. It refuses what the real one refuses, in the same words. */
export async function startGoogle() {
  const signIn = signInAt({
    refusals: REFUSALS,
    renews: false,
    // Only the two short names are written out in full; every other scope passes through
    // unchanged.
    named: scope => (USERINFO.includes(scope) ? `https://www.googleapis.com/auth/userinfo.${scope}` : scope),
  })
  const files = googleFiles()
  const mails: Mail[] = []
  /** The texts of all mails and drafts. */
  const written: { readonly raw: string; readonly threadId?: string }[] = []
  /** Refusals for the next requests, one for each. */
  const refusals = scripted<Response>()

  // Until allow is called, left is Infinity, which stays Infinity when one is taken away, so no
  // read is refused and no timer starts.
  let allowed = { reads: Infinity, minuteMs: 60_000 }
  let left = Infinity

  /** Whether a sheet may be read once more in this minute. */
  function mayRead(): boolean {
    if (left === 0) return false
    left--
    // The wait begins with the last permitted read, not the first. After allow(2), the second read
    // still succeeds and starts the timer, and a third is refused until it fires.
    if (left === 0) setTimeout(() => (left = allowed.reads), allowed.minuteMs)
    return true
  }

  const url = await serve(async request => {
    const page = new URL(request.url)
    if (page.pathname === '/o/oauth2/v2/auth') return signIn.consent(page)
    if (page.pathname === '/token') return signIn.tokens(request)
    // The query string is part of the key, and the lookup comes before the token check because
    // descriptions need no sign-in.
    const description = files.description(page.pathname + page.search)
    if (description) return Response.json(description)
    const grant = signIn.grantOf(request)
    if (!grant) return refused(401, 'Request had invalid authentication credentials.')
    if (page.pathname === '/oauth2/v2/userinfo') return Response.json({ id: '1', ...grant.account })
    // Paths without one of these prefixes count as Gmail, whose address is the bare server
    // address.
    const [, product = 'gmail'] = /^\/(docs|sheets|slides|drive|calendar)\//.exec(page.pathname) ?? []
    if (!grant.scopes.some(scope => SCOPES[product]?.test(scope))) {
      return refused(403, 'Request had insufficient authentication scopes.')
    }
    // Taken only after the token and scope checks, so a request that fails those leaves the
    // scripted refusal for the next one. A refused request doesn't use up a sheet read either.
    const refusal = refusals.shift()
    if (refusal) return refusal
    // Reading by data filter is a POST, yet it counts against the read quota like a GET.
    const isRead = request.method === 'GET' || page.pathname.endsWith('ByDataFilter')
    if (product === 'sheets' && isRead && !mayRead()) return refused(429, TOO_MANY_READS)
    return product === 'gmail' ? mail(request, page, grant.account.email) : file(request, page)
  })

  async function file(request: Request, { pathname, searchParams: query }: URL): Promise<Response> {
    const { method } = request
    const body = ['POST', 'PUT', 'PATCH'].includes(method) ? await request.json() : undefined
    try {
      const answer = files.answer(decodeURIComponent(pathname), { method, query, body })
      // A deletion answers null, which becomes an empty 204.
      return answer ? Response.json(answer) : new Response(null, { status: 204 })
    } catch (error) {
      // Only refusals meant for the client become answers; anything else is a programming error
      // and is thrown on.
      if (!(error instanceof Refusal)) throw error
      return refused(error.code, error.message)
    }
  }

  async function mail(request: Request, page: URL, emailAddress: string): Promise<Response> {
    // For example, messages/a1/modify gives kind messages, id a1 and act modify.
    const [kind, id = '', act] = page.pathname.replace('/gmail/v1/users/me/', '').split('/')
    // biome-ignore lint/suspicious/noExplicitAny: each path has a body of its own
    const body: any = request.method === 'POST' ? await request.json() : undefined
    if (kind === 'profile') return Response.json({ emailAddress, messagesTotal: 12_345 })
    if (kind === 'labels') return Response.json({ labels: [{ id: 'Label_7', name: 'WORK' }] })
    if (kind === 'drafts') return write(body.message, false)
    // Has to precede the check of the id, since "send" isn't hexadecimal and would be refused
    // there.
    if (id === 'send') return write(body, true)
    if (kind === 'messages' && !id) return list(page.searchParams)
    if (!id) return search(page.searchParams)
    if (!/^[0-9a-f]+$/.test(id)) return refused(400, 'Invalid id value')
    if (act === 'modify') {
      const unknown = body.addLabelIds.find((label: string) => !/^(Label_\d+|INBOX|UNREAD)$/.test(label))
      return unknown ? refused(400, `Invalid label: ${unknown}`) : Response.json({ id })
    }
    const found = mails.filter(each => (kind === 'threads' ? threadOf(each) : each.id) === id)
    const [first] = found
    if (!first) return refused(404, 'Requested entity was not found.')
    if (kind === 'threads') return Response.json({ id, messages: found })
    return Response.json({ threadId: threadOf(first), ...withHeaders(first, page.searchParams) })
  }

  /** The mails that a search finds, as Gmail does: each has to contain every word. */
  function found(query: URLSearchParams): Mail[] {
    // Without a query this gives one empty word, which every text contains, so all mails are
    // found.
    const words = (query.get('q') ?? '').toLowerCase().split(/\s+/)
    // Counts in seconds, while internalDate is in milliseconds: after:1700000000 admits mails from
    // 1700000000000 on. A date with slashes doesn't match and sets no limit.
    const [, after = 0] = /after:(\d+)(?!\S)/.exec(query.get('q') ?? '') ?? []
    return mails
      .filter(({ internalDate = Infinity }) => Number(internalDate) >= Number(after) * 1000)
      .filter(mail =>
        words.every(word => {
          // In "from:anna invoice is:unread", anna must be in the From header and invoice anywhere
          // in the mail's JSON, while is:unread is let through, as is any other word with a colon.
          const [, from] = /^from:(.*)/.exec(word) ?? []
          const text = from === undefined ? JSON.stringify(mail) : headerOf(mail, 'From')
          return (from === undefined && word.includes(':')) || text.toLowerCase().includes(from ?? word)
        }),
      )
  }

  function search(query: URLSearchParams): Response {
    // Hides the outer list on purpose of the snippet below, which thus comes from the last mail
    // that matches, not the last of the thread.
    const mails = found(query)
    const from = Number(query.get('pageToken') ?? 0)
    // The page token is an offset. With five threads and maxResults=2, the tokens are 2 and then
    // 4, and the third page has none.
    const to = from + Number(query.get('maxResults') ?? 100)
    const ids = [...new Set(mails.map(threadOf))]
    const threads = ids.slice(from, to).map(id => ({
      id,
      snippet: mails.findLast(each => threadOf(each) === id)?.snippet,
      historyId: '1',
    }))
    return Response.json({
      ...(threads.length > 0 && { threads }),
      ...(to < ids.length && { nextPageToken: String(to) }),
      resultSizeEstimate: ids.length,
      asked: Object.fromEntries(query),
    })
  }

  function list(query: URLSearchParams): Response {
    const from = Number(query.get('pageToken') ?? 0)
    const to = from + Number(query.get('maxResults') ?? 100)
    // Two mails without a date give Infinity - Infinity, which is NaN; the 0 keeps them in their
    // order. Sorting is harmless to mails, as found returns a new array.
    const all = found(query).sort((a, b) => arrivalOf(b) - arrivalOf(a) || 0)
    const messages = all.slice(from, to).map(mail => ({ id: mail.id, threadId: threadOf(mail) }))
    return Response.json({
      ...(messages.length > 0 && { messages }),
      ...(to < all.length && { nextPageToken: String(to) }),
    })
  }

  function write({ raw, threadId }: { raw: string; threadId?: string }, isSent: boolean): Response {
    const text = Buffer.from(raw, 'base64url').toString()
    const [to, ...copies] = ['To', 'Cc', 'Bcc'].map(
      name => new RegExp(`^${name}: *(.*)$`, 'm').exec(text)?.[1],
    )
    // A draft may lack the To line altogether, but an empty one is refused even there.
    if (to === '' || (isSent && to === undefined)) return refused(400, 'Recipient address required')
    if (to !== undefined && !/@[^\s@]+\.[^\s@]+/.test(to)) return refused(400, 'Invalid To header')
    if (copies.some(copy => copy !== undefined && !copy.includes('@')))
      return refused(400, 'Invalid Cc header')
    // Reached only once all checks have passed, so refused mails leave no trace. Nothing is added
    // to mails here.
    written.push({ raw: text, threadId })
    const message = { id: 'f1', threadId: threadId ?? 'f10', labelIds: [isSent ? 'SENT' : 'DRAFT'] }
    return Response.json(isSent ? message : { id: 'r1', message })
  }

  /** What comes of the latest draft once the user sends it from Gmail's page, which breaks the lines of plain text. */
  function sendDraft(): Mail {
    // Takes the last entry of written, whether draft or sent mail, so call it before anything else
    // is written.
    const { raw = '', threadId } = written.at(-1) ?? {}
    const [head = '', ...rest] = raw.split('\r\n\r\n')
    const [, mimeType = ''] = /^Content-Type: ([^;]+)/m.exec(head) ?? []
    const text = rest.join('\r\n\r\n')
    // Breaks at the last space that leaves at most 70 characters. With words of nine letters,
    // seven words and six spaces make a line of 69, and the next line starts with the space.
    const sent = mimeType === 'text/plain' ? text.replace(/.{1,70}(?= |$)/gm, '$&\r\n') : text
    const body = { data: Buffer.from(sent).toString('base64url') }
    // The letter f keeps the id hexadecimal, so the mail can be fetched by it afterwards.
    const mail = { id: `f${mails.length}`, threadId, labelIds: ['SENT'], payload: { mimeType, body } }
    mails.push(mail)
    return mail
  }

  return {
    ...signIn,
    ...files,
    mails,
    written,
    sendDraft,
    /** Lets sheets be read so many times in a minute, or in what is called one, as the real one does after 60. */
    allow(reads: number, minuteMs = 60_000): void {
      // Kept beside left because the timer reads it when it fires, and refills to the latest
      // number allowed.
      allowed = { reads, minuteMs }
      left = reads
    },
    // Builds a new response for each call, since the body of a response can be read only once.
    refuse: (status: number, message: string): void => void refusals.push(refused(status, message)),
    addresses: {
      'google-sign-in': url,
      'google-tokens': url,
      'google-apis': url,
      gmail: url,
      'google-docs': `${url}/docs`,
      'google-sheets': `${url}/sheets`,
      'google-slides': `${url}/slides`,
      'google-meet': `${url}/meet`,
    } satisfies Partial<Record<AddressName, string>>,
  }
}

const TOO_MANY_READS =
  "Quota exceeded for quota metric 'Read requests' and limit 'Read requests per minute per user' of service 'sheets.googleapis.com' for consumer 'project_number:123'."

/**
 * A mail without a date counts as the latest and is listed first.
 */
const arrivalOf = ({ internalDate }: Mail) => Number(internalDate ?? Infinity)

const headerOf = ({ payload }: Mail, wanted: string): string => {
  const { headers = [] } = payload as { readonly headers?: readonly { name: string; value: string }[] }
  return headers.find(({ name }) => name === wanted)?.value ?? ''
}

/**
 * A mail a1 without a thread gets a10, which is still hexadecimal and differs from its own id.
 */
const threadOf = ({ id, threadId = `${id}0` }: Mail) => threadId

/** A mail with those of its headers that are asked for. */
function withHeaders(mail: Mail, query: URLSearchParams): Mail {
  // Header names are compared without regard to case. If none is asked for, the mail comes back
  // whole; otherwise a copy is made and the stored mail keeps all its headers.
  const wanted = query.getAll('metadataHeaders').map(name => name.toLowerCase())
  const { headers = [] } = mail.payload as { readonly headers?: readonly { readonly name: string }[] }
  const some = headers.filter(({ name }) => wanted.includes(name.toLowerCase()))
  return wanted.length > 0 ? { ...mail, payload: { ...mail.payload, headers: some } } : mail
}

const refused = (code: number, message: string) =>
  Response.json({ error: { code, message, errors: [{ message }], status: 'ERROR' } }, { status: code })
