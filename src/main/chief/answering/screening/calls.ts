import { splitAtCode } from '../../../frame/text/index.ts'
import { listDescriptors } from '../../capabilities/index.ts'

export const ACTION_TAG = 'capability_action'

/** Tags with which models pretend to call tools that this system doesn't have. */
const INVENTED_TAGS = [
  'tool_call',
  'tool_response',
  'function_call',
  'function_calls',
  'function_response',
  'tool_use',
  'tool_result',
  'invoke',
  'antml:invoke',
  'parameter',
  'computer_use_task',
  'skill_search',
  'in_app_action',
] as const

/** All tags that stand for a call, and are never shown. */
export const CALL_TAGS: readonly string[] = [ACTION_TAG, ...INVENTED_TAGS]

/** The end of a tag's name, so that a longer name isn't mistaken for it. */
export const NAME_END = '(?![\\w:.-])'

export const ANY_CALL_TAG = new RegExp(`</?(?:${CALL_TAGS.join('|')})${NAME_END}`, 'i')

const [OPENING, CLOSING] = [`<${ACTION_TAG}>`, `</${ACTION_TAG}>`]
const ANY_ACTION_TAG = new RegExp(`</?${ACTION_TAG}${NAME_END}`, 'i')

const IDS = listDescriptors().map(({ id }) => id)
const KNOWN = IDS.join('|').replaceAll('.', '\\.')

/** Calls without the right tags. Small models forget these or use a format of their own, and the user would read it. */
const OWN_SIGNS = /<\|python_tag\|>|\[TOOL_CALLS\]|<function=/
/** The beginning of a record that may be a call, up to the quotation mark of its id. */
const RECORD = /(?:\[\s*)?\{\s*(?:"type"\s*:\s*"function"\s*,\s*)?"\w+"\s*:\s*"/
const BARE_ACTION = new RegExp(
  `${OWN_SIGNS.source}|(?<=^|>)[ \\t]*(?:[[<]?(?:${KNOWN})[(>]|${RECORD.source}(?:(?:${KNOWN}|${ACTION_TAG})"\\s*[,}]|[a-z]+\\.[\\w.-]+"\\s*,\\s*"(?:params|parameters|arguments)"\\s*:))`,
  'im',
)
/** What may become one: a sign, or the first two fields of a record that begins a line or follows a tag. */
const BARE_BEGINNING =
  /(?:<\|\w*\|?|\[[A-Z_]{0,10}|(?<=^|\n|>)[ \t]*(?:\[\s*)?\{\s*(?:"type"\s*:\s*"function"\s*,\s*)?(?:"\w{0,20}(?:"\s*(?::\s*(?:"[\w.-]{0,60}(?:"\s*(?:,\s*(?:"\w{0,10}"?\s*)?)?)?)?)?)?)?)$/
const FIRST_WORD = /(?<=^|\n|>)[ \t]*[[<]?([\w.-]+)$/

/** Where a text ends in something that may become a call without tags. If it doesn't, the text's length. */
export function whereBareCallMayBegin(text: string): number {
  const from = Math.max(0, text.length - 200)
  const tail = text.slice(from)
  const first = FIRST_WORD.exec(tail)
  if (first && IDS.some(id => id.startsWith(String(first[1])))) return from + first.index
  const found = tail.search(BARE_BEGINNING)
  return found < 0 ? text.length : from + found
}

export const FIRST_CALL = new RegExp(`${ANY_CALL_TAG.source}|${BARE_ACTION.source}`, 'im')

export type FoundAction =
  | { readonly error: string }
  | {
      readonly id: string
      readonly params: Readonly<Record<string, unknown>>
      readonly textBefore: string
      /** Set if another action follows. It is ignored, like everything after the first. */
      readonly isFollowed: boolean
    }

const HOW = `the block is written exactly as ${OPENING}{…}${CLOSING}, without anything else in its tags`

/**
 * Where a call without tags begins; -1 if there is none. If it is in a block of code with words around it, it is an
 * example.
 */
function startOfBare(reply: string): number {
  const start = reply.search(BARE_ACTION)
  if (start < 0) return start
  const isInCode = splitAtCode(reply.slice(0, start)).at(-1)?.isCode
  const hasWords = splitAtCode(reply).some(({ text, isCode }) => !isCode && /\p{L}/u.test(text))
  return isInCode && hasWords ? -1 : start
}

export const findBareAction = (reply: string): { readonly error: string } | null =>
  startOfBare(reply) < 0 ? null : { error: HOW }

/** Puts the right tags around the first call without them from there on. If it can't be read, the reply stays as it is. */
export function withBareCallTagged(reply: string, from = 0): string {
  const start = from + startOfBare(reply.slice(from))
  if (start < from || reply.includes(OPENING)) return reply
  try {
    return `${reply.slice(0, start)}${OPENING}${JSON.stringify(readBare(reply.slice(start)))}${CLOSING}`
  } catch {
    return reply
  }
}

const NAMED = /^\s*(?:<function=|[[<])?([\w.-]+)[>(]\s*/
const VALUE =
  /[\s,]*(?:<parameter=(\w+)>([^<]*)<\/parameter>|(\w+)\s*=\s*("(?:[^"\\]|\\.)*"|'[^']*'|[^\s,)]+))/gy

/** What a call asks for. Some models take the tag itself for a tool, with the action as its input. */
function readBare(text: string): Call {
  const call = readCall(text)
  if (call.id !== ACTION_TAG) return call
  const { id, ...more } = call.params as Partial<Call>
  return callIn({ id, ...more })
}

interface Call {
  readonly id: unknown
  readonly params: unknown
}

/** The id and the parameters of a call, which are a record or stand one by one. */
function readCall(text: string): Call {
  const [named = '', id] = NAMED.exec(text) ?? []
  const rest = text.slice(named.length)
  if (id && !rest.startsWith('{')) {
    const values = [...rest.matchAll(VALUE)].map(([, tag, inTag = '', name, value = '']) =>
      tag
        ? [tag, inTag.trim()]
        : [name, value.startsWith('"') ? JSON.parse(value) : value.replace(/^'|'$/g, '')],
    )
    return { id, params: Object.fromEntries(values) }
  }
  const record = rest.slice(rest.indexOf('{'))
  const fields: Record<string, unknown> = JSON.parse(record.slice(0, endOfRecord(record)))
  return id ? { id, params: fields } : callIn(fields)
}

function callIn(fields: object): Call {
  const [[, first] = [], ...others] = Object.entries(fields).filter(([, value]) => value !== 'function')
  const given = others
    .map(([, value]) => (/^\s*\{/.test(String(value)) ? JSON.parse(String(value)) : value))
    .find(value => typeof value === 'object' && !Array.isArray(value))
  return { id: first, params: given ?? Object.fromEntries(others) }
}

/**
 * Adds missing closing tags to the actions of a reply. It must not have been cut off, or an action could be incomplete.
 */
export function withClosingTags(reply: string): string {
  const [before = '', ...blocks] = reply.split(OPENING)
  const closed = blocks.map(block => {
    const end = endOfRecord(block)
    const isOpen = end > 0 && !block.slice(end).trimStart().startsWith(CLOSING)
    return isOpen ? `${block.slice(0, end)}${CLOSING}${block.slice(end)}` : block
  })
  return [before, ...closed].join(OPENING)
}

/** Where a JSON record ends that begins the text; 0 if there is none, or if it is incomplete. */
function endOfRecord(text: string): number {
  if (!/^\s*\{/.test(text)) return 0
  let depth = 0
  for (const { 0: sign, index } of text.matchAll(/"(?:[^"\\]|\\.)*"|[{}]/gs)) {
    if (sign === '{') depth++
    if (sign === '}' && --depth === 0) return index + 1
  }
  return 0
}

/** The first action block of a reply, or what is wrong with it. */
export function findAction(reply: string): FoundAction | null {
  const start = reply.indexOf(OPENING)
  const end = reply.indexOf(CLOSING, start)
  if (start < 0) return ANY_ACTION_TAG.test(reply) ? { error: HOW } : null
  if (end < 0) {
    return { error: `${ACTION_TAG} block is cut off before its closing tag: keep the whole reply shorter` }
  }
  let block: { id?: unknown; params?: Record<string, unknown> | null }
  try {
    block = JSON.parse(reply.slice(start + OPENING.length, end).trim())
    if (block === null) throw new Error('it is null')
  } catch (error) {
    return { error: `${ACTION_TAG} block is not valid JSON: ${(error as Error).message}` }
  }
  if (!block.id) return { error: `${ACTION_TAG} block has no "id"` }
  return {
    id: String(block.id),
    params: block.params ?? {},
    textBefore: reply
      .slice(0, start)
      .replace(/(?<!`)`+$/, '')
      .trim(),
    isFollowed: reply.includes(OPENING, end),
  }
}

interface Screened {
  readonly text: string
  /** The names of the tags that were removed, in this order. */
  readonly stripped: readonly string[]
}

/** A reply without calls of any kind, whole or cut off: what is left is said to the user. */
export function screenReply(reply: string): Screened {
  const { text, stripped } = scrubFabricatedBlocks(reply)
  return { text: withoutTagFragment(withoutActions(text)), stripped }
}

/** What a reply says before its first call. If that call has failed, the rest speaks of a result that doesn't exist. */
export function beforeCalls(reply: string): string {
  const [words = ''] = reply.split(FIRST_CALL, 1)
  return String(scrubFabricatedBlocks(words).text.split('[removed:', 1)[0])
}

/** Removes actions that weren't carried out, since they mean nothing to the user. */
const withoutActions = (text: string): string =>
  text.replace(/<capability_action(?![\w:.-])[\s\S]*?(?:<\/capability_action\s*>|$)/gi, '')

const LAST_OPENING = /(?<!\w)<\/?([\w:.-]*)$/

/** Removes the beginning of a call's name from the end of a reply. */
export function withoutTagFragment(text: string): string {
  const name = LAST_OPENING.exec(text)?.[1]
  return name !== undefined && isStartOfCallTag(name) ? text.replace(LAST_OPENING, '') : text
}

/** Whether the name of a call can begin like this. */
export const isStartOfCallTag = (name: string): boolean =>
  CALL_TAGS.some(tag => tag.startsWith(name.toLowerCase()))

const NAMES = INVENTED_TAGS.join('|')
const INVENTED: Block = {
  opening: new RegExp(`<(${NAMES})(?:\\s[^<>]*)?>`, 'gi'),
  closing: new RegExp(`</(${NAMES})\\s*>`, 'gi'),
}
/** Any other tag with JSON in it also counts as a call, unless it stands in code. */
const WITH_JSON: Block = {
  opening: /<([a-z_]{3,40})(?:\s[^<>]*)?>\s*[[{](?=\s*["[{\]}\d-])/gi,
  closing: /[\]}]\s*<\/([a-z_]{3,40})\s*>/gi,
}
/** A call that the model never finished. */
const CUT_OFF = new RegExp(`<(${NAMES})${NAME_END}(?:[^<>]*|[^<>]*>\\s*[[{<][\\s\\S]*)$`, 'i')
const STRAY = new RegExp(`</?(${NAMES})(?:\\s[^<>]*)?/?>`, 'gi')

/** Takes out invented tool calls, leaving a marker where a whole one stood. */
export function scrubFabricatedBlocks(reply: string): Screened {
  const stripped: string[] = []
  const note = (_stray: string, tag: string) => {
    if (!stripped.includes(tag)) stripped.push(tag)
    return ''
  }
  const withoutInvented = replaceBlocks(reply, reply, INVENTED, tag => {
    stripped.push(tag)
    return `[removed: I emitted a '${tag}' block, but the only way I execute anything is a ${ACTION_TAG} the engine verifies — no such tool ran, and any result I described alongside it did not happen]`
  })
  const prose = withoutTagsInCode(withoutInvented)
  const text = replaceBlocks(withoutInvented, prose, WITH_JSON, (tag, block) => {
    if (tag === ACTION_TAG) return block
    stripped.push(tag)
    return `[removed: unrecognized '${tag}' block — nothing was executed]`
  })
  return { text: text.replace(CUT_OFF, note).replace(STRAY, note), stripped }
}

/** Hides tags in code, so that they aren't found. The text keeps its length. */
const withoutTagsInCode = (text: string) =>
  splitAtCode(text)
    .map(part => (part.isCode ? part.text.replaceAll('<', ' ') : part.text))
    .join('')

interface Block {
  readonly opening: RegExp
  readonly closing: RegExp
}

/**
 * Replaces each stretch from an opening to the next closing of the same name. One expression for both would look for
 * each closing up to the end of the text, and take minutes for a text full of openings.
 */
function replaceBlocks(
  text: string,
  searched: string,
  { opening, closing }: Block,
  replacement: (tag: string, block: string) => string,
): string {
  const closings = new Map<string, { readonly start: number; readonly end: number }[]>()
  for (const { 0: found, 1: tag = '', index } of [...searched.matchAll(closing)].reverse()) {
    const name = tag.toLowerCase()
    const ofName = closings.get(name) ?? []
    closings.set(name, ofName)
    ofName.push({ start: index, end: index + found.length })
  }
  if (closings.size === 0) return text

  let replaced = ''
  let from = 0
  for (const { 0: found, 1: tag = '', index } of searched.matchAll(opening)) {
    const ofName = closings.get(tag.toLowerCase())
    if (!ofName || index < from) continue
    while ((ofName.at(-1)?.start ?? Infinity) < index + found.length) ofName.pop()
    const end = ofName.at(-1)?.end
    if (end === undefined) continue
    replaced += text.slice(from, index) + replacement(tag, text.slice(index, end))
    from = end
  }
  return replaced + text.slice(from)
}
