/*
 * Gives the operations that read, create and change Google documents, and turns plain requests
 * into calls of them. Operations with a prepare step resolve the given document there and read its
 * name for display; their run takes documentId as it stands, so it needs an input that already
 * holds an id. Edits at a passage search for the words in prepare and once more in run, because
 * places are never carried from one to the other. Reading covers all tabs, while the passages to
 * be changed are looked up in the first one alone.
 */
import { address } from '../../../frame/addresses/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { clip } from '../../../frame/text/index.ts'
import {
  appendTextToDocument,
  changeDocument,
  createDocument,
  getDocument,
  replaceDocumentContent,
  whenNotTooSoon,
} from '../../../services/connections/index.ts'
import type { Input } from '../action.ts'
import type { Job } from '../job.ts'
import { withFileIds } from './byName.ts'
import { type Operation, type Service, textFieldsSchema, textOfField, titleInRequest } from './operation.ts'
import { type Place, piecesIn, placesOf, textOfPieces, withGap } from './pieces.ts'

const DOCUMENT = { documentId: 'Title of the document, its address or its id' }
/** An agent that is to change another tab has to say that it can't. */
const CHANGED = { documentId: `${DOCUMENT.documentId}. Of several tabs, only the first can be changed` }

interface Document {
  readonly title?: string
  /**
   * Handed to changeDocument together with places counted in the same read, so the two must not
   * come from different reads.
   */
  readonly revisionId?: string
  readonly tabs?: readonly Tab[]
}

interface Tab {
  readonly tabProperties?: { readonly title?: string }
  readonly documentTab?: { readonly body?: object }
  readonly childTabs?: readonly Tab[]
}

/**
 * Puts a tab before its children, at any depth: A with the child B, followed by C, gives A, B, C.
 */
const withChildren = (tab: Tab): readonly Tab[] => [tab, ...(tab.childTabs ?? []).flatMap(withChildren)]

/** The text of all tabs of a document, each below its title. */
async function readWhole(token: string, id: string) {
  const { title = '', tabs = [] } = (await getDocument(token, id)) as Document
  const all = tabs.flatMap(withChildren).map(({ tabProperties, documentTab }) => ({
    tab: tabProperties?.title ?? '',
    text: textOfPieces(piecesIn(documentTab?.body)),
  }))
  // A lone tab needs no heading, and a document without tabs gives an empty text.
  if (all.length < 2) return { ...made(id), title, text: all[0]?.text ?? '' }
  const text = all.map(each => `# ${each.tab}\n${each.text}`).join('\n')
  return { ...made(id), title, canChange: 'only the first tab', text }
}

/** What can be changed of a document. Its name says so where that isn't all: the user may mean another tab. */
async function readFirstTab(token: string, id: string) {
  const { title = '', revisionId, tabs = [] } = (await getDocument(token, id)) as Document
  // Nested tabs count too, so a single top tab with one child already gives “Budget, first tab”.
  const name = tabs.flatMap(withChildren).length > 1 ? `${title}, first tab` : title
  return { name, revisionId, pieces: piecesIn(tabs[0]?.documentTab?.body) }
}

const made = (id: string) => ({ id, url: `${address('google-editors')}/document/d/${id}/edit` })

/**
 * Hands back the text that is there now as well, since a replacement of the whole text would lose
 * it.
 */
async function prepare(token: string, input: Input) {
  const whole = await withFileIds(token, input)
  const { name: target, pieces } = await readFirstTab(token, textOfField(whole, 'documentId'))
  // The input keeps the id for run, while target and called carry the readable name.
  return { input: whole, target, present: { text: textOfPieces(pieces) }, called: { documentId: target } }
}

/**
 * An addition leaves the old text in place, so that text is dropped from what prepare gives.
 */
async function prepareAdding(token: string, input: Input) {
  const { present: _, ...prepared } = await prepare(token, input)
  return prepared
}

/** No words stand before the top, so it goes by a field of its own, which the question shows. */
const AT_TOP = { at: 'the top' }
/**
 * Google Docs keeps index 0 for the section break that opens the body, so 1 is the first index
 * that takes text. Start and end are equal because nothing is covered. An insertion also
 * recognises the top by this endIndex, and then writes “Hello” as “Hello” with a line break after
 * it.
 */
const TOP: Place = { startIndex: 1, endIndex: 1 }

/** Models can't count letters, so a place goes by the words that stand there. */
async function findPassage(token: string, input: Input) {
  // A deletion names its words in passage, an insertion in after, so one search serves both.
  const passage = textOfField(input, 'passage') || textOfField(input, 'after')
  const { name, revisionId, pieces } = await readFirstTab(token, textOfField(input, 'documentId'))
  if (!passage && input.at === AT_TOP.at) return { name, place: TOP, revisionId }
  // Exactly one match is accepted, as a guess among several could change the wrong words.
  const [place, ...others] = placesOf(passage, pieces)
  if (!place) throw new ExplainedError(`“${clip(passage, 100)}” can’t be found in “${name}”.`)
  // Only a call without a new text, such as a plain deletion, goes through withGap. Otherwise the
  // place keeps the bounds that were found.
  if (others.length === 0)
    return { name, place: textOfField(input, 'text') ? place : withGap(place, pieces), revisionId }
  // The first match was split off above, hence the 1: with three matches, others holds two and the
  // message says 3.
  throw new ExplainedError(
    `“${clip(passage, 100)}” is there ${others.length + 1} times. Name more of the text around the one that is meant.`,
  )
}

/** A change at a passage, in the place of Google's own action, which wants the numbers of its letters. */
const atPassage = (
  name: string,
  description: string,
  inputSchema: Operation['inputSchema'],
  requestsFor: (place: Place, text: string) => readonly object[],
): Operation => ({
  name: `documents.batchUpdate/${name}`,
  description,
  effect: 'overwrites',
  inputSchema,
  targetField: 'documentId',
  async prepare(token, input) {
    // Only an insertion may go without words. A deletion that lacks its passage doesn't get the
    // mark for the top.
    const isAtTop = name === 'insertText' && !textOfField(input, 'after')
    // The mark becomes part of the input, because run calls findPassage with it again and would
    // otherwise search for empty words.
    const whole = { ...(await withFileIds(token, input)), ...(isAtTop && AT_TOP) }
    // The place is ignored here. The search still matters, since a missing or ambiguous passage
    // fails before anything is changed.
    const { name: target } = await findPassage(token, whole)
    return { input: whole, target, called: { documentId: target } }
  },
  async run(token, input) {
    const id = textOfField(input, 'documentId')
    // Searched afresh, as the document may have changed since prepare and shifted its indexes.
    const { place, revisionId } = await findPassage(token, input)
    // String keeps the text as given, including the blank or line break that an insertion is asked
    // to begin with.
    await changeDocument(token, id, revisionId, ...requestsFor(place, String(input.text ?? '')))
    return made(id)
  },
})

/**
 * An empty text gives no request, so a plain deletion sends only its own. In a replacement of 5 to
 * 12, the deletion runs first and the new text then goes in at 5, an index the deletion leaves
 * valid.
 */
const inserting = (text: string, index: number) =>
  text ? [{ insertText: { location: { index }, text } }] : []

/**
 * byWords and WRITING refer to several of these by name, so a renamed operation must be changed
 * there too.
 */
const OPERATIONS: readonly Operation[] = [
  {
    name: 'documents.create',
    description: 'Create a document, with a text if there is one',
    effect: 'adds',
    laterAs: 'documents.batchUpdate',
    inputSchema: textFieldsSchema(
      {},
      {
        title: 'Always given: title of the document',
        text: 'Text of the document, as plain text without Markdown',
      },
    ),
    async run(token, input) {
      const title = textOfField(input, 'title') || 'DuvevOV Document'
      const document = await createDocument(token, title)
      const text = textOfField(input, 'text')
      // This waits for itself if it comes too soon. Else all would be done again, and make another document.
      if (text) await whenNotTooSoon(() => appendTextToDocument(token, document.id, text))
      return { ...document, title }
    },
  },
  {
    name: 'documents.get',
    description: 'Read the text of a document',
    effect: 'reads',
    inputSchema: textFieldsSchema(DOCUMENT),
    targetField: 'documentId',
    async run(token, input) {
      // There is no prepare step for reading, so the id is resolved here.
      return readWhole(token, textOfField(await withFileIds(token, input), 'documentId'))
    },
  },
  {
    name: 'documents.batchUpdate',
    description: 'Add a text at the end of a document',
    effect: 'adds',
    takesAll: true,
    inputSchema: textFieldsSchema({
      ...CHANGED,
      text: 'The text to be added, as plain text without Markdown',
    }),
    targetField: 'documentId',
    prepare: prepareAdding,
    async run(token, input) {
      const id = textOfField(input, 'documentId')
      await appendTextToDocument(token, id, textOfField(input, 'text'))
      return made(id)
    },
  },
  {
    name: 'documents.batchUpdate.replace',
    description: 'Replace the whole text of a document',
    effect: 'overwrites',
    inputSchema: textFieldsSchema({ ...CHANGED, text: 'The new text, as plain text without Markdown' }),
    targetField: 'documentId',
    prepare,
    async run(token, input) {
      const id = textOfField(input, 'documentId')
      await replaceDocumentContent(token, id, textOfField(input, 'text'))
      return made(id)
    },
  },
  atPassage(
    'deleteContentRange',
    'Delete a passage of a document, or put another text in its place',
    textFieldsSchema(
      { ...CHANGED, passage: 'What goes, exactly as it is written there' },
      { text: 'What comes in its place, if anything does' },
    ),
    (range, text) => [{ deleteContentRange: { range } }, ...inserting(text, range.startIndex)],
  ),
  atPassage(
    'insertText',
    'Insert a text into a document, or put it at the top',
    textFieldsSchema(
      { ...CHANGED, text: 'The text to be inserted, with the blank or line break before it' },
      {
        after:
          'The words after which it comes, exactly as they are written there. Left out, it comes at the top',
      },
    ),
    // At the top it is a paragraph of its own.
    ({ endIndex }, text) => inserting(endIndex === TOP.endIndex ? `${text.trim()}\n` : text, endIndex),
  ),
]

const WRITING = ['documents.batchUpdate', 'documents.batchUpdate.replace']

/**
 * Tells whether the text handed over would be written. Creating needs no document, but adding and
 * replacing count only if one is known.
 */
const writesInput = ({ input, capabilityId = '', targetResourceId, request }: Job): boolean => {
  const isKnown = Boolean(targetResourceId ?? documentIn(request))
  return input !== '' && (capabilityId === 'documents.create' || (isKnown && WRITING.includes(capabilityId)))
}

/** What was handed over is the text. */
function byWords({ request, input: handedOver, capabilityId, targetResourceId }: Job) {
  const documentId = targetResourceId ?? documentIn(request)
  // With nothing handed over, the request itself serves as the text.
  const text = handedOver.trim() || request
  if (!capabilityId && !documentId) return undefined
  // A document without a named capability is only read, which changes nothing.
  const name = capabilityId ?? 'documents.get'

  // Adding without a known document becomes creating one. Its text is only what was handed over,
  // so the wording of a request doesn't end up in the new document.
  if (name === 'documents.create' || (name === 'documents.batchUpdate' && !documentId)) {
    return { name: 'documents.create', input: { title: titleInRequest(request), text: handedOver.trim() } }
  }
  if (!documentId) {
    throw new ExplainedError(
      name === 'documents.batchUpdate.replace'
        ? 'No document ID found for batchUpdate replace.'
        : 'No document ID found. Include a Google Docs URL or "document id: <id>".',
    )
  }
  return { name, input: { documentId, text } }
}

/**
 * Tried from the clearest sign to the weakest: an id with a label, of 20 characters or more, then
 * a document address, then a bare run of exactly 44 characters. The lookarounds keep a run of 45
 * from matching in part.
 */
const documentIn = (text: string): string | undefined =>
  /\bdoc(?:ument)?[_\s]?id[:\s]+([\w-]{20,})/i.exec(text)?.[1] ??
  /document\/d\/([\w-]+)/i.exec(text)?.[1] ??
  /(?<![\w-])[\w-]{44}(?![\w-])/.exec(text)?.[0]

export const docs: Service = { operations: OPERATIONS, writesInput, byWords }
