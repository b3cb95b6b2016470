import { fold } from '../../text/index.ts'
import { partsOf } from '../screening/code.ts'
import { WORDS, type WordKind } from './words.ts'

/**
 * What a message wants: something done; something read or shown; a text that is the answer itself; only to know, or to
 * greet. In doubt it is "unclear", and counts as a request.
 */
export type Wish = 'deed' | 'look' | 'words' | 'question' | 'unclear' | 'greeting'

/** Where a message has several, the first of these counts. */
const ORDER: readonly Wish[] = ['deed', 'look', 'words', 'question', 'unclear', 'greeting']

const QUOTES =
  /“[^”]{0,2000}”|„[^“”]{0,2000}[“”]|«[^»]{0,2000}»|「[^」]{0,2000}」|"[^"]{0,2000}"|(?<!\S)'[^'\n]{2,2000}'(?!\w)/g
/** What is wanted of a long text stands before or behind it. */
const EDGE = 1000
/** Behind one of these follows what a request for words is about. */
const MATERIAL = /[:：\n]/
const JAPANESE = /[\p{scx=Hira}\p{scx=Kana}\p{scx=Han}]/u

export function wishOf(message: string): Wish {
  const long = message.length > 2 * EDGE
  const text = partsOf(long ? `${message.slice(0, EDGE)}\n${message.slice(-EDGE)}` : message)
    .map(part => (part.isCode ? ' ' : part.text))
    .join('')
    .replace(QUOTES, ' ')
    .trim()
  const head = String(text.split(MATERIAL, 1)[0])
  const wish = wishIn(text)
  if (head === text) return wish
  const headWish = wishIn(head)
  const isOnText = headWish !== 'deed' || !has('does', fold(head))
  return headWish === 'words' || (isOnText && has('thisText', fold(head))) ? 'words' : wish
}

function wishIn(text: string): Wish {
  const wishes = text
    .split(/(?<=[.!?。！？؟])\s*|\n+/)
    .map(sentence => fold(sentence).replace(STRETCHED, '$1'))
    // The second sign of "Thanks!!" is no sentence.
    .filter(sentence => /[\p{L}\p{N}?؟]/u.test(sentence))
    .map(wishOfSentence)
  return ORDER.find(wish => wishes.includes(wish)) ?? 'unclear'
}

/** The first of them counts where two fit: "Write it down" isn't "Write it". */
const VERBS = ['does', 'says', 'writes', 'makes', 'looks'] as const

/** "¿Me recuerdas …?" begins with its verb as well, and "OK, thanks" with its thanks. */
const BEFORE_VERB =
  /^[^\p{L}\p{N}]*(?:(?:me|nos|le|te|tu|vous|lui|voce|ok|okay|oh|ah|lol|haha|hm+|well|wow|so|and|but|und|aber|ach|also|vale|bueno|y|pero|bon|et|bem|mas|entao)[^\p{L}\p{N}]+)*/u
/** "Holaaa" */
const STRETCHED = /(\p{L})\1{2,}/gu

function wishOfSentence(sentence: string): Wish {
  const isPolite = has('politely', sentence)
  const beginning = sentence.replace(BEFORE_VERB, '')
  if (asks(beginning, isPolite)) return 'question'
  // "Create it, and what does it cost?"
  const isTold = begins('does', beginning) || begins('makes', beginning)
  if (/[?؟]\W*$/.test(sentence) && !isPolite && !isTold) return 'question'
  const found = places(VERBS, sentence)
  const first = found[0]
  if (!first) return begins('greets', beginning) ? 'greeting' : isOnManner(sentence) ? 'words' : 'unclear'
  // "Give me" isn't "give".
  const isAlsoDone = found.some(
    ({ kind, index }, at) =>
      kind === 'does' && found[at - 1]?.index !== index && isAlso(sentence.slice(first.index, index)),
  )
  if (first.kind === 'does' || isAlsoDone) return 'deed'
  if (first.kind === 'says' || !isForRecord(first, sentence)) return 'words'
  return first.kind === 'looks' ? 'look' : 'deed'
}

/** "Write a letter and send it" wants both. */
const isAlso = (between: string): boolean =>
  /(?<!\p{L})(?:and|then|und|dann|y|luego|et|puis|e|depois|ثم)(?: \p{L}+){0,2} $/u.test(between) ||
  / و$/.test(between)

/** "Write a note" wants a record, "Write a reply to a client" doesn't. */
function isForRecord({ kind, index }: Place<WordKind>, sentence: string): boolean {
  if (isOnManner(sentence)) return false
  const [thing] = places(['texts', 'records'], sentence)
  if (kind !== 'writes') return thing?.kind !== 'texts'
  return thing?.kind === 'records' && sentence.slice(index, thing.index).split(' ').length <= 4
}

/** "Make it shorter", or only "In English, please": the text is there already. */
const isOnManner = (sentence: string): boolean => has('manners', sentence) && !has('records', sentence)

const has = (kind: WordKind, text: string) => text.search(WORDS[kind]) >= 0
const begins = (kind: WordKind, text: string) => text.search(WORDS[kind]) === 0
/** Japanese asks at the end of a sentence, or anywhere in it. */
const asks = (text: string, isPolite: boolean) =>
  begins('asks', text) ||
  (!isPolite && (begins('asksWhether', text) || (JAPANESE.test(text) && has('asks', text))))

interface Place<Kind extends WordKind> {
  readonly kind: Kind
  readonly index: number
  readonly length: number
}

/** Where words of these kinds stand. In Japanese the last one counts most, so it comes first. */
function places<Kind extends WordKind>(kinds: readonly Kind[], text: string): Place<Kind>[] {
  const found = kinds.flatMap(kind =>
    [...text.matchAll(WORDS[kind])].map(({ 0: word, index }) => ({ kind, index, length: word.length })),
  )
  const order = JAPANESE.test(text) ? -1 : 1
  return found.toSorted((a, b) => order * (a.index - b.index) || b.length - a.length)
}

/** What a reply may say before it asks. */
const AGREES =
  /^(?:sure|of course|certainly|gladly|happy to help|ok|okay|all ?right|gern|gerne|klar|naturlich|claro|por supuesto|con gusto|bien sur|d'accord|avec plaisir|com certeza|はい|もちろん(?:です)?|承知しました|わかりました|かしこまりました|بالتاكيد|طبعا|حسنا)\W*$/

/** Whether a reply does nothing but ask. */
export function asksBack(reply: string): boolean {
  const sentences = reply
    .split(/(?<=[.!?。！？؟])\s*|\n+|\s[–—]\s/)
    .map(fold)
    .filter(sentence => /\p{L}/u.test(sentence) && !AGREES.test(sentence))
  return sentences.length > 0 && sentences.every(sentence => /[?？؟]\W*$/.test(sentence))
}
