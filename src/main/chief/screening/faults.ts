import { partsOf } from './code.ts'

/** Finds any of these as whole words, in any letter case. */
const anyOf = (...phrases: readonly string[]): RegExp =>
  new RegExp(`(?<!\\w)(?:${phrases.join('|')})(?!\\w)`, 'i')

/** What the chief has to do with: a list of projects is text, a project isn't. */
const THING =
  'projects?|clients?|agents?|tasks?|notes?|providers?|workflows?|conversations?|polic(?:y|ies)|workspaces?|reminders?'
const THING_NEXT = `(?: (?!list|summary|overview|draft|plan|table|outline)[\\w“”"'-]+){0,3} (?:${THING})`

const DEED =
  'create|add|set up|delete|remove|rename|archive|restore|assign|hire|start|run|dispatch|schedule|save|record|update|change|open|cancel|flag'
const DOING =
  'creating|adding|setting up|deleting|removing|renaming|archiving|restoring|assigning|hiring|starting|running|dispatching|scheduling|saving|recording|updating|changing|opening|cancell?ing|flagging|checking'
const DONE =
  'created|added|set up|deleted|removed|renamed|archived|restored|assigned|hired|started|dispatched|scheduled|saved|recorded|updated|changed|opened|cancell?ed|flagged'

const SOON =
  "(?:let me|allow me to|i['’]ll|i will|i need to|i['’]?m (?:going|about) to|i am (?:going|about) to)(?: (?:now|just|first|quickly|also|then|gladly|go ahead and|try to|proceed to))*"
const ANNOUNCES_DEED = anyOf(
  `${SOON} (?:${DEED})${THING_NEXT}`,
  `i(?:['’]m| am)(?: now| just)? (?:${DOING})${THING_NEXT}`,
  `^(?:${DOING})${THING_NEXT}(?: .*)?(?: now|\\.\\.|…).*`,
)
const ANNOUNCES = anyOf(
  `${SOON} (?:${DEED}|check|find|search|fetch|retrieve|pull up|grab|execute|launch|navigate|handle|take care of|do (?:that|this|it)|get (?:that|this|it)|(?:have|take) a look|look(?: (?:at|into|for|up|through|that|this|it))?|read)(?! (?:with|by|from|forward)(?!\\w))`,
)

const JUST_NOW = '(?: (?:now|just|successfully|also|gone ahead and))*'
const CLAIMS = anyOf(
  `i(?:['’]ve| have)?${JUST_NOW} (?:${DONE})${THING_NEXT}`,
  `i(?:['’]ve| have)${JUST_NOW} (?:noted|saved|recorded|remembered|stored) (?:that|it|this|your)`,
  `(?:${THING}|it|that)(?: [\\w“”"'-]+){0,3} (?:has been|have been|is now|are now)${JUST_NOW} (?:${DONE}|proposed)`,
  `^(?:your |the )?(?:new )?(?:${THING})(?: [\\w“”"'-]+){0,3} (?:${DONE})!`,
  '(?:task|approval) card',
  '(?:awaits|awaiting|waiting for) your approval',
)
/** The same in other languages: a sentence that has all three, in whatever order. */
const CLAIMS_ELSEWHERE = [
  [
    'ich habe|habe ich|wurden?|(?:ist|sind) (?:jetzt|nun)',
    'projekte?|kund(?:en?|in)|agent(?:en|in)?|aufgaben?|notiz(?:en)?|anbieter|erinnerung',
    'angelegt|erstellt|hinzugefügt|eingerichtet|gelöscht|entfernt|umbenannt|zugewiesen|gestartet|gespeichert',
  ],
  [
    'he|han? sido|se han?|ya está',
    'proyectos?|clientes?|agentes?|tareas?|notas?|proveedor|recordatorio',
    '(?:cread|añadid|agregad|eliminad|borrad|renombrad|asignad|iniciad|guardad)[oa]s?',
  ],
].map(parts => parts.map(part => anyOf(part)))
/** It speaks of another time, and may well be true. */
const LONG_AGO = anyOf(
  ...['already', 'earlier', 'before', 'yesterday', 'ago', 'this morning', 'last \\w+'],
  ...['bereits', 'schon', 'gestern', 'ayer', 'antes'],
)

/** An offer or a condition announces nothing: the user has the next word. */
const LEFT_TO_USER = anyOf(
  'if',
  'once',
  'when(?:ever)?',
  'unless',
  'until',
  'after you',
  'as soon as',
  'let me know',
  'tell me',
  'would you',
  'do you want',
  'want me to',
  'shall i',
  'should i',
  'feel free',
  ...['wenn', 'sobald', 'falls', 'cuando', 'si'],
)

const CANT =
  "(?:i(?:['’]m| am) (?:unable|not able) to|i can(?:not|['’]t)|i (?:do not|don['’]t) have (?:the ability|a way|any way) to|i have no (?:ability|way) to)"
const LACKS =
  "i (?:do not|don['’]t) have (?:[\\w-]+ ){0,3}(?:access|connection|browsing|data|information|news)"
const DENIES = anyOf(
  `${CANT}(?: \\w+){0,2} (?:access|browse|search|look up|open|read|see|view|visit|retrieve|fetch|control|interact|operate|use|click|type)`,
  LACKS,
)

/** What may be denied, with the capabilities that make it possible. */
const ABILITIES: readonly (readonly [subject: RegExp, ids: readonly string[]])[] = [
  [
    anyOf(
      'internet',
      'online',
      'search(?:es)?',
      'browse',
      'web',
      'real[- ]time',
      'live',
      'current',
      'latest',
    ),
    ['web.search', 'web.read', 'computer_use_task'],
  ],
  [
    anyOf('web ?sites?', 'web ?pages?', 'pages?', 'links?', 'browsers?', 'chrome', 'safari'),
    ['web.read', 'browser.readPage', 'computer_use_task'],
  ],
  [
    anyOf('apps?', 'applications?', 'documents?', 'screens?', 'desktop'),
    ['native.snapshot', 'computer_use_task'],
  ],
]

const REAL_CONSTRAINT = new RegExp(
  `${
    anyOf(
      'toggle',
      'governance',
      'not running',
      "isn['’]?t running",
      'not open',
      "isn['’]?t open",
      'permission',
      'not installed',
      'credential',
      'password',
      'api key',
      'confirm',
      'confirmation',
      'approve',
      'your own hands',
      'only you',
      'constitutional',
      'banned',
      'disabled',
      'turned off',
      'switch off',
      'switched off',
      'out of credit',
      'no provider',
      'not configured',
    ).source
  }|(?<!\\w)settings?(?: ?→| >)`,
  'i',
)

export type Fault =
  /** Something is announced that only an action brings about. */
  | { readonly type: 'promise' }
  /** Something is said to be done. */
  | { readonly type: 'claim' }
  /** Something is refused that these capabilities can do. */
  | { readonly type: 'denial'; readonly ids: readonly string[] }

/**
 * What is wrong with a reply in which there is no action. Hardly anything but English is understood, and never for
 * certain: whoever corrects the reply must not lose it.
 */
export function faultIn(reply: string, available: readonly string[]): Fault | null {
  const paragraphs = ownWords(reply)
  const sentences = paragraphs.flatMap(sentencesOf)
  const certain = sentences.filter(sentence => !LEFT_TO_USER.test(sentence) && !sentence.endsWith('?'))

  if (certain.some(sentence => claims(sentence) && !LONG_AGO.test(sentence))) return { type: 'claim' }
  const last = sentencesOf(paragraphs.at(-1) ?? '')
  const announces = (sentence: string) =>
    ANNOUNCES_DEED.test(sentence) || (last.includes(sentence) && ANNOUNCES.test(sentence))
  if (certain.some(announces)) return { type: 'promise' }

  if (REAL_CONSTRAINT.test(reply)) return null
  const denied = sentences.filter(sentence => DENIES.test(sentence)).flatMap(sentence => idsFor(sentence))
  const ids = [...new Set(denied)].filter(id => available.includes(id))
  return ids.length > 0 ? { type: 'denial', ids } : null
}

const claims = (sentence: string) =>
  CLAIMS.test(sentence) || CLAIMS_ELSEWHERE.some(parts => parts.every(part => part.test(sentence)))

const idsFor = (sentence: string) => ABILITIES.find(([subject]) => subject.test(sentence))?.[1] ?? []

const sentencesOf = (text: string): string[] => text.split(/(?<=[.!?])\s+|\n+/)

const QUOTES = /“[^”]{0,500}”|„[^“”]{0,500}[“”]|«[^»]{0,500}»|"[^"\n]{0,500}"|^>.*$/gm
/** From there on somebody else may read it. */
const LETTER =
  /(?:^|\n)[ \t*_>-]{0,8}(?:(?:dear|to whom|sehr geehrte[rn]?|liebe[rs]?|estimad[oa]s?|querid[oa]s?)\s|(?:hi|hello|hey|good \w+|hallo|guten \w+|hola|buen[oa]s \w+)\b[^\n.!?]{0,60},[ \t]*\n|(?:subject|betreff|asunto):)/i

/**
 * What the chief says for itself opens or closes a reply. Quotes, code, letters and what stands in the middle may
 * promise anything in the name of whoever will use them.
 */
function ownWords(reply: string): string[] {
  const text = partsOf(reply)
    .map(part => (part.isCode ? '' : part.text))
    .join('')
    .replace(QUOTES, '“”')
  const letter = text.search(LETTER)
  const paragraphs = text
    .slice(0, letter < 0 ? undefined : letter)
    .split(/\n\s*\n/)
    .filter(paragraph => paragraph.trim())
  return paragraphs.length < 3 ? paragraphs : [String(paragraphs[0]), String(paragraphs.at(-1))]
}
