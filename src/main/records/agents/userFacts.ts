import { markedInFile, readIn, withMarks, withoutMarks } from '../../../contract/workOf.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { normalizeLineEndings } from '../../frame/storage/index.ts'
import { fold, isMentioned, localMinute, SENTENCE_BREAK, wordsOf } from '../../frame/text/index.ts'
import { appendToAgentFile, readAgentFileIfThere, writeAgentFile } from './files.ts'
import { USER_FILE } from './templates.ts'

const HEADING = '## Recorded facts (stated by the user, via profile.update)'
/** A noted fact, with the blank lines above it. */
const RECORDED = /\n+- (.+) \(noted \d{4}-\d\d-\d\d\)(?=\n|$)/g
/** Earlier versions noted facts at the file's end, below the user's own headings. A blank line was always above them. */
const BELOW_OTHERS = new RegExp(`\\n${RECORDED.source}`, 'g')
/** For a model that can't hold them all. It would otherwise take those that it sees for everything. */
const LEFT_OUT = (count: number) =>
  `(${count} more recorded ${count === 1 ? 'fact is' : 'facts are'} left out here. Before you do anything that they may matter for, read them with profile.view.)`
/** The beginning of an answer that says what all its sentences are about, such as "How the user works: ". */
const TOPIC = /^[^.!?:]{1,50}: /
/** A number hardly ever begins a sentence, but it follows many a shortened word: "Hauptstr. 5". */
const BREAK = new RegExp(`(?:${SENTENCE_BREAK.source})(?!\\p{N})`, 'gu')

/**
 * Notes what the user has said about themselves in the chief's file about them, and answers what it holds now. `workOf`
 * are agents whose work it may quote.
 */
export function appendUserFact(agentId: string, said: string, workOf = ''): string {
  const fact = requireText(said)
  const line = asLine(fact, workOf)
  const text = readAgentFileIfThere(agentId, USER_FILE)
  if (text.includes(HEADING)) {
    // Below them, the user may have written something under a heading of their own.
    const { before, facts, after } = partsOf(text)
    const noted = facts.trimEnd()
    writeAgentFile(
      agentId,
      USER_FILE,
      `${before}${noted}${noted && '\n'}\n${line}${facts.slice(noted.length) || '\n'}${after}`,
      text,
    )
  } else appendToAgentFile(agentId, USER_FILE, `${HEADING}\n${line}`)
  return fact
}

/** The facts that `appendUserFact` has noted. The rest of the file is the user's and the chief's own. */
export function listUserFacts(agentId: string): { readonly fact: string; readonly workOf: string }[] {
  const { facts, after } = partsOf(readAgentFileIfThere(agentId, USER_FILE))
  return [...facts.matchAll(RECORDED), ...after.matchAll(BELOW_OTHERS)].map(([, noted = '']) => ({
    fact: withoutMarks(noted),
    workOf: readIn(noted, []).join(' '),
  }))
}

/**
 * What the chief reads of the file: nothing of its template, and of the noted facts the newest that fit in so many bytes,
 * each once. It says how many don't.
 */
export function userProfile(agentId: string, room = Infinity): string {
  const { before, facts, after } = partsOf(readAgentFileIfThere(agentId, USER_FILE))
  const told = new Set<string>()
  const newest: string[] = []
  const noted = [...facts.matchAll(RECORDED)].reverse()
  let left = room
  for (const [entry, fact = ''] of noted) {
    const size = Buffer.byteLength(entry)
    if (size > left || told.has(fact)) continue
    told.add(fact)
    newest.unshift(entry.trimStart())
    left -= size
  }
  const missing = new Set(noted.map(([, fact = '']) => fact)).size - told.size
  const others = facts.replace(RECORDED, '').trim()
  const listed = [missing > 0 ? LEFT_OUT(missing) : '', others, ...newest].filter(Boolean)
  const recorded = listed.length > 0 ? [HEADING, ...listed].join('\n') : ''
  const own = [before.replace(HEADING, ''), recorded, after]
  return withoutTemplate(withMarks(own.join('\n\n')))
}

/**
 * The sentences of a fact that some words name: the fewest, one after the other, that have them all. A word such as "in"
 * can stand in the others, too.
 */
export function sentencesNamed(fact: string, words: string): string {
  const ends = [...fact.matchAll(BREAK)].map(({ index }) => index)
  const starts = [TOPIC.exec(fact)?.[0].length ?? 0, ...ends]
  const sentences = starts.map((start, index) => fold(fact.slice(start, ends[index])))
  const named = wordsOf(fold(words)).filter(word => sentences.some(each => isMentioned(word, each)))
  const [best] = sentences
    .flatMap((_, from) => {
      const last = named.map(word => sentences.findIndex((each, at) => at >= from && isMentioned(word, each)))
      return last.includes(-1) ? [] : { from, to: Math.max(from, ...last) }
    })
    .toSorted((one, other) => one.to - one.from - (other.to - other.from))
  return !best || named.length === 0 || best.to - best.from === sentences.length - 1
    ? fact
    : fact.slice(starts[best.from], ends[best.to]).trim()
}

/** Replaces what a noted fact says, or removes it if nothing else is given. The fact's other sentences stay. */
export function replaceUserFact(
  agentId: string,
  old: string,
  fact?: string,
  workOf = '',
): string | undefined {
  const kept = fact === undefined ? undefined : requireText(fact)
  const text = readAgentFileIfThere(agentId, USER_FILE)
  const { before, facts, after } = partsOf(text)
  const isWhole = listUserFacts(agentId).some(noted => noted.fact === old)
  let next = kept === undefined ? '' : asLine(kept, workOf)
  let isFound = false
  const change = (entry: string, noted: string) => {
    const said = withoutMarks(noted)
    if (isWhole ? said !== old : !said.includes(old)) return entry
    isFound = true
    const [gap = ''] = /^\n+/.exec(entry) ?? []
    const rest = said
      .replace(old, () => '')
      .replace(/\s+/g, ' ')
      .trim()
    const isLeft = rest.replace(TOPIC, '') !== '' && rest !== TOPIC.exec(said)?.[0].trim()
    const left = isLeft ? entry.replace(noted, () => markedInFile(readIn(noted, []).join(' '), rest)) : ''
    const added = next && gap + next
    next = ''
    return left + added
  }
  const changed = facts.replace(RECORDED, change) + after.replace(BELOW_OTHERS, change)
  if (!isFound && kept !== old) {
    throw new ExplainedError('That fact is no longer recorded. Nothing was changed.')
  }
  writeAgentFile(agentId, USER_FILE, before + changed, text)
  return kept
}

/** The text without what comes from the template, such as headings with nothing below them. */
function withoutTemplate(text: string): string {
  const kept: string[] = []
  const lines = text
    .replace(/<!--.*?-->/gs, '')
    .replace(/^Written by .* only, from direct observation during conversations\..*$/m, '')
    .split('\n')
  const levelOf = (line = '#') => /^#+(?= )/.exec(`${line} `)?.[0].length ?? Infinity
  for (const line of lines.filter(line => line.trim()).reverse()) {
    const isEmpty = levelOf(line) < Infinity && levelOf(kept[0]) <= levelOf(line)
    if (!isEmpty) kept.unshift(line)
  }
  return kept.join('\n')
}

function requireText(said: string): string {
  const text = said.replace(/\s+/g, ' ').trim()
  if (!text) throw new ExplainedError('profile fact must not be empty')
  return text
}

/** Dated by the user's own day: “My exam is tomorrow”. */
const asLine = (fact: string, workOf: string) =>
  `- ${markedInFile(workOf, fact)} (noted ${localMinute(new Date()).slice(0, 10)})`

/** The noted facts stand between their heading and the next one. */
function partsOf(file: string) {
  const text = normalizeLineEndings(file)
  const heading = text.indexOf(HEADING)
  const from = heading < 0 ? text.length : heading + HEADING.length
  const next = text.indexOf('\n#', from)
  const to = next < 0 ? text.length : next
  const facts = text.slice(from, to)
  return { before: text.slice(0, from), facts, after: text.slice(to) }
}
