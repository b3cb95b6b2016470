/*
 * Lets an agent search, read, label and draft mail in Gmail through a list of operations, and
 * turns a plain request into one of them. Mails may be given by id or by a search; ids go straight
 * on, while a search is first resolved to the newest match. The label and draft operations have a
 * prepare step that swaps such descriptions for ids and adds names a person can recognise. Their
 * run step relies on that prepared input, since it passes thread and message ids on unresolved.
 * The reading operations have no prepare, so get_thread resolves its description while running.
 */
import { ExplainedError } from '../../../frame/errors/index.ts'
import {
  applyLabelToThread,
  createGmailDraft,
  findGmailMessage,
  findGmailThreads,
  listGmailLabels,
  readGmailThread,
  readNewest,
  readReply,
  toldAs,
} from '../../../services/connections/index.ts'
import type { Input } from '../action.ts'
import type { Job } from '../job.ts'
import { nameForUnnamed } from './called.ts'
import {
  HOW_MANY,
  howManyToRead,
  type Operation,
  type Service,
  textFieldsSchema,
  textOfField,
} from './operation.ts'

const FINDS = 'or else a Gmail search that finds it, such as: from:bob lunch. The newest counts'
const THREAD = { threadId: `Id of the thread: hexadecimal digits, ${FINDS}` }
const LABELLED = {
  type: 'object',
  properties: {
    threadId: { type: 'string', description: THREAD.threadId },
    labelIds: { type: 'array', items: { type: 'string' }, description: 'Names or ids of labels' },
  },
  required: ['threadId', 'labelIds'],
}

/**
 * The whole text has to be at least 12 hexadecimal digits, in either case. A word such as “cafe”
 * is therefore searched for, though its letters are all hexadecimal.
 */
const isId = (words: string) => /^[0-9a-f]{12,}$/i.test(words)

/** Finds the mail that fits a description. */
async function find(token: string, words: string) {
  const [mail] = (await findGmailThreads(token, words, 1)).entries
  if (mail) return mail
  throw notFound(words)
}

const notFound = (words: string) =>
  new ExplainedError(`No mail was found with “${words}”. Say who wrote it, or a word in it.`)

/** The mail that a description fits, and not a later one of somebody else in its thread. */
async function findMessage(token: string, words: string): Promise<string> {
  const id = await findGmailMessage(token, words)
  if (id) return id
  throw notFound(words)
}

/**
 * Both ways yield the thread's id and subject. The id replaces the description in the input, so
 * the run step works on exactly the thread that was named to the user.
 */
async function withThread(token: string, input: Input) {
  const words = textOfField(input, 'threadId')
  const { id, subject } = await (isId(words) ? readNewest(token, words) : find(token, words))
  return {
    input: { ...input, threadId: id },
    target: subject,
    called: { threadId: subject ?? nameForUnnamed(id) },
  }
}

/** A draft can do without a recipient, but only where that is meant. */
const NOBODY = 'nobody yet'

const addressesIn = (who = ''): string[] => who.toLowerCase().match(/[^\s<,;]+@[^\s>,;]+/g) ?? []

/** Gmail refuses a name, or the “none” of small models, and that only after the user has agreed. */
function requireAddress(input: Input, field: string): void {
  const given = textOfField(input, field)
  // An empty field passes, as copies are optional. One address anywhere in the text is enough.
  if (!given || addressesIn(given).length > 0) return
  throw new ExplainedError(`“${given}” in “${field}” is no address. Give one, or leave it out.`)
}

/** Adds recipient and subject to a reply, since users don't know a message by its id. */
async function withReply(token: string, input: Input) {
  // The field “to” isn't checked here, because text without an address in it can still be replaced
  // by the recipient of the reply below.
  for (const field of ['cc', 'bcc']) requireAddress(input, field)
  const [words, wanted] = [textOfField(input, 'replyToMessageId'), textOfField(input, 'to')]
  const replyToMessageId = isId(words) || !words ? words : await findMessage(token, words)
  const reply = replyToMessageId ? await readReply(token, replyToMessageId) : undefined
  // Models copy the sender from the mail, which can be the user or an address that nobody reads.
  const [address, ...others] = addressesIn(wanted)
  const isSender = others.length === 0 && address === addressesIn(reply?.from)[0]
  // Without a reply and without an address, isSender compares undefined with undefined and is
  // true, hence the separate tests for both here.
  const isGiven = address !== undefined && !(reply && isSender)
  const to = isGiven ? wanted : reply?.to
  // NOBODY holds no address, so in a new mail it ends as an undefined recipient and passes, while
  // “none” is refused. In a reply either one is replaced by reply.to.
  if (!to && wanted !== NOBODY) {
    throw new ExplainedError(
      `It isn’t clear whom this mail is for. Say which mail it answers, or give an address, or “${NOBODY}” in its place.`,
    )
  }
  const called = replyToMessageId
    ? { replyToMessageId: reply?.subject || nameForUnnamed(replyToMessageId) }
    : undefined
  if (!reply) return { input: { ...input, to }, called }
  const subject = textOfField(input, 'subject') || reply.subject
  return { input: { ...input, replyToMessageId, to, subject }, target: subject, called }
}

const labelling = (name: string, description: string, isAdding: boolean): Operation => ({
  name,
  description,
  effect: 'acts',
  inputSchema: LABELLED,
  async prepare(token, input) {
    const labels = await labelsIn(token, input)
    const { input: whole, ...named } = await withThread(token, input)
    // Labels go back as names, even if ids were given, so that people can read what they agree to.
    // An unknown label fails here, before anything is changed.
    return { input: { ...whole, labelIds: labels.map(({ name }) => name) }, ...named }
  },
  async run(token, input) {
    // The prepared input holds names, so they are looked up once more to get the ids.
    const ids = (await labelsIn(token, input)).map(({ id }) => id)
    return isAdding
      ? applyLabelToThread(token, textOfField(input, 'threadId'), ids)
      : applyLabelToThread(token, textOfField(input, 'threadId'), [], ids)
  },
})

const OPERATIONS: readonly Operation[] = [
  {
    name: 'search_threads',
    description: 'Search email threads by query. Tells the newest mail of each',
    effect: 'reads',
    inputSchema: textFieldsSchema(
      {},
      {
        query:
          'Gmail search, with as few words as possible: words, from:, to:, subject:, after:2026/12/18, before:, has:attachment. All mails when absent, the newest first',
        pageSize: HOW_MANY,
      },
    ),
    async run(token, input) {
      const query = textOfField(input, 'query')
      // Tells howManyToRead whether the search is limited in time: “from:ann after:2026/12/18” is,
      // “lunch” is not.
      const isOfSpan = /\b(after|before|newer|older|newer_than|older_than):/.test(query)
      const most = howManyToRead(input, 'pageSize', isOfSpan)
      return toldAs('threads', await findGmailThreads(token, query, most, 'full'))
    },
  },
  {
    name: 'get_thread',
    description: 'Read the mails of a single thread by ID',
    effect: 'reads',
    inputSchema: textFieldsSchema(THREAD),
    async run(token, input) {
      const words = textOfField(input, 'threadId')
      return readGmailThread(token, isId(words) ? words : (await find(token, words)).id)
    },
  },
  {
    name: 'list_labels',
    description: 'List all Gmail labels',
    effect: 'reads',
    inputSchema: textFieldsSchema({}),
    run: listGmailLabels,
  },
  labelling('label_thread', 'Apply labels to a thread', true),
  labelling('unlabel_thread', 'Remove labels from a thread', false),
  {
    name: 'create_draft',
    description: 'Create a new draft email. It is not sent.',
    effect: 'adds',
    inputSchema: textFieldsSchema(
      {
        body: 'The whole text of the mail, as plain text: signs of Markdown would show. No file can go along',
      },
      {
        replyToMessageId: `Always given when it answers a mail: id of that message, ${FINDS}`,
        to: 'Addresses, separated by commas. Left out in a reply',
        cc: 'Addresses of those who get a copy',
        bcc: 'Addresses of those who get a copy that the others don’t see',
        subject: 'Left out in a reply',
      },
    ),
    prepare: withReply,
    async run(token, input) {
      const replyTo = textOfField(input, 'replyToMessageId')
      const to = textOfField(input, 'to')
      // A reply takes the subject of what it answers, or Gmail leaves it out of the thread.
      const subject = textOfField(input, 'subject') || (replyTo ? '' : '(no subject)')
      const body = textOfField(input, 'body')
      const copies = {
        cc: textOfField(input, 'cc') || undefined,
        bcc: textOfField(input, 'bcc') || undefined,
      }
      // The draft's own fields are spread first in the result below, so the texts given here win
      // over fields of the same name.
      const draft = (await createGmailDraft(token, to, subject, body, replyTo || undefined, copies)) as object
      // This has to be said, or the user could believe that the mail was sent.
      return { ...draft, subject, to, ...copies, body, state: 'a draft, not sent yet: send it in Gmail' }
    },
  },
]

interface Labels {
  readonly labels?: readonly { readonly id: string; readonly name: string }[]
}

/** The labels that are meant. Users know only their names, and Gmail accepts only ids. */
async function labelsIn(token: string, { labelIds }: Input) {
  const { labels = [] } = (await listGmailLabels(token)) as Labels
  // A single label outside an array works too. Ids must match exactly, names in any case, and the
  // first match in Gmail's list counts.
  return [labelIds].flat().map(each => {
    const name = String(each)
    const found = labels.find(({ id, name: own }) => id === name || own.toLowerCase() === name.toLowerCase())
    if (!found)
      throw new ExplainedError(`There is no label “${name}” in this mailbox. Create it there first.`)
    // These labels would delete the mail.
    if (/^(TRASH|SPAM)$/.test(found.id)) throw new ExplainedError(`Labels don't move mail to ${found.name}.`)
    return found
  })
}

/**
 * Looks for an id within running text, so it asks for 16 digits, more than isId does. It must stay
 * without the g flag, or exec and test would remember a position between calls.
 */
const THREAD_ID = /\b[0-9a-f]{16,}\b/i

/** Chooses what to do by the user's own words. The mail can also be found in what was handed over. */
function byWords({ request, input, capabilityId }: Job): { name: string; input: Input } {
  const words = request.toLowerCase()
  const has = (...any: string[]) => any.some(word => words.includes(word))
  // An id in the request itself goes before one in the input.
  const threadId = (THREAD_ID.exec(request) ?? THREAD_ID.exec(input))?.[0] ?? ''
  // A given capabilityId decides alone. Otherwise the words can lead only to operations that read,
  // never to labelling or a draft.
  const name = capabilityId ?? named()

  function named(): string {
    if (has('label')) return 'list_labels'
    // Parts of words count as well, so “budget” contains “get”. That is why the request must also
    // hold an id to become get_thread.
    return has('get', 'read', 'show') && THREAD_ID.test(request) ? 'get_thread' : 'search_threads'
  }

  switch (name) {
    case 'label_thread':
    case 'unlabel_thread':
      if (!threadId) throw new ExplainedError('No thread ID found in instruction for label operation')
      return { name, input: { threadId, labelIds: [labelIn(request)] } }
    case 'create_draft': {
      const draft = draftIn(request, input)
      // NOBODY keeps withReply from refusing a draft without a recipient; in a reply it still
      // gives way to the recipient found there.
      if (Object.values(draft).some(Boolean)) return { name, input: { ...draft, to: draft.to || NOBODY } }
      throw new ExplainedError('Say whom the mail is for and what it should say: a draft would be empty.')
    }
    case 'get_thread':
      return { name, input: { threadId } }
    case 'search_threads':
      return { name, input: { query: queryIn(request) } }
    default:
      return { name, input: {} }
  }
}

/**
 * The order of the patterns is their priority. A pattern whose group is blank after trimming is
 * passed over like one that doesn't match.
 */
const firstOf = (text: string, ...patterns: readonly RegExp[]): string | undefined =>
  patterns.map(pattern => pattern.exec(text)?.[1]?.trim()).find(Boolean)

/**
 * Quoted text comes first, then the word after “as”, then the one after “label”: “add label
 * Urgent” gives Urgent. “Label this thread” names none, so it falls back to INBOX.
 */
const labelIn = (text: string): string =>
  firstOf(
    text,
    /["'“](.+?)["'”]/,
    /\bas\s+([\w-]+)/i,
    /\blabels?:?\s+(?!(?:thread|mail|message|this|that|it|the)\b)([\w-]+)/i,
  ) ?? 'INBOX'

function draftIn(request: string, handedOver: string): Input {
  // The dollar sign means the end of the whole request, and the text can't cross a line break.
  // Only a body on the last line is found; otherwise what was handed over becomes the body.
  const written = firstOf(request, /\b(?:body|saying|message|content)[:\s]+["'“]?([^\n]+?)["'”]?$/i)
  return {
    to: /[\w.+-]+@[\w.-]+\.\w+/.exec(request)?.[0] ?? '',
    subject: firstOf(request, /\bsubject[:\s]+["'“]?([^"'“”]+?)["'”]?(?=\s+(?:and|with|body)\b|\s*$)/i) ?? '',
    body: written ?? handedOver,
    replyToMessageId:
      firstOf(request, /reply[\s-]to[:\s]+([0-9a-f]{16,})/i) ??
      (/\breply\b/i.test(request) ? firstOf(handedOver, /^Message ID: ([0-9a-f]{16,})$/m) : undefined),
  }
}

/** Without such words it looks at the newest mails. No mail has all words of a request such as “Sum up my mails”. */
const queryIn = (text: string): string =>
  firstOf(
    text,
    /\b(?:search|find)\s+(?:for\s+)?(.+?)(?:\s+[-—].*)?$/im,
    /\bemails?\s+(?:with|about|from|subject)[:\s]+(.+)$/im,
  ) ?? ''

export const gmail: Service = { operations: OPERATIONS, byWords }
