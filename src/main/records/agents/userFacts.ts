import { markedInFile, readIn, withMarks, withoutMarks } from '../../../contract/workOf.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { normalizeLineEndings } from '../../frame/storage/index.ts'
import { firstPart, splitSentences } from '../../frame/text/index.ts'
import { appendToAgentFile, readAgentFileIfThere, writeAgentFile } from './files.ts'
import { USER_FILE } from './templates.ts'

const HEADING = '## Recorded facts (stated by the user, via profile.update)'
const MAX_LENGTH = 380
/** A noted fact, with the blank lines above it. */
const RECORDED = /\n+- (.+) \(noted \d{4}-\d\d-\d\d\)(?=\n|$)/g
/** The beginning of an answer that says what all its sentences are about, such as "How the user works: ". */
const TOPIC = /^[^.!?:]{1,50}: /

/**
 * Notes what the user has said about themselves in the chief's file about them, and answers what it holds now. `workOf`
 * are agents whose work it may quote.
 */
export function appendUserFact(agentId: string, said: string, workOf = ''): string {
  const facts = eachAlone(requireText(said)).map(shortened)
  const lines = facts.map(fact => asLine(fact, workOf)).join('\n\n')
  const hasHeading = readAgentFileIfThere(agentId, USER_FILE).includes(HEADING)
  appendToAgentFile(agentId, USER_FILE, hasHeading ? lines : `${HEADING}\n${lines}`)
  return facts.join(' ')
}

/** The facts that `appendUserFact` has noted. The rest of the file is the user's and the chief's own. */
export const listUserFacts = (agentId: string): { readonly fact: string; readonly workOf: string }[] =>
  [...partsOf(readAgentFileIfThere(agentId, USER_FILE)).facts.matchAll(RECORDED)].map(([, noted = '']) => ({
    fact: withoutMarks(noted),
    workOf: readIn(noted, []).join(' '),
  }))

/**
 * What the chief reads of the file: nothing of its template, and of the noted facts the newest that fit in so many bytes,
 * each once.
 */
export function userProfile(agentId: string, room: number): string {
  const { before, facts, after } = partsOf(readAgentFileIfThere(agentId, USER_FILE))
  const told = new Set<string>()
  const newest: string[] = []
  let left = room
  for (const [entry, fact = ''] of [...facts.matchAll(RECORDED)].reverse()) {
    const size = Buffer.byteLength(entry)
    if (size > left || told.has(fact)) continue
    told.add(fact)
    newest.unshift(entry.trimStart())
    left -= size
  }
  const others = facts.replace(RECORDED, '').trim()
  const recorded = [HEADING, others, ...newest].filter(Boolean).join('\n')
  const own = [before.replace(HEADING, ''), newest.length > 0 || others ? recorded : '', after]
  return withoutTemplate(withMarks(own.join('\n\n')))
}

/** Replaces a noted fact, or removes it if no other is given. */
export function replaceUserFact(
  agentId: string,
  old: string,
  fact?: string,
  workOf = '',
): string | undefined {
  const kept = fact === undefined ? undefined : shortened(requireText(fact))
  const text = readAgentFileIfThere(agentId, USER_FILE)
  const { before, facts, after } = partsOf(text)
  let next = kept === undefined ? '' : `\n${asLine(kept, workOf)}`
  const changed = facts.replace(RECORDED, (entry, noted) => {
    if (withoutMarks(noted) !== old) return entry
    const place = next && entry.replace(/\n- .*$/, next)
    next = ''
    return place
  })
  if (changed === facts && kept !== old) {
    throw new ExplainedError('That fact is no longer recorded. Nothing was changed.')
  }
  writeAgentFile(agentId, USER_FILE, before + changed + after, text)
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

const shortened = (text: string) => (text.length > MAX_LENGTH ? `${firstPart(text, MAX_LENGTH)}…` : text)

const asLine = (fact: string, workOf: string) =>
  `- ${markedInFile(workOf, fact)} (noted ${new Date().toISOString().slice(0, 10)})`

/** Makes each sentence a fact of its own. Otherwise the correction of one would remove the others. */
function eachAlone(said: string): string[] {
  const [topic = ''] = TOPIC.exec(said) ?? []
  return splitSentences(said.slice(topic.length)).map(sentence => topic + sentence)
}

/** The noted facts stand between their heading and the next one. */
function partsOf(file: string) {
  const text = normalizeLineEndings(file)
  const heading = text.indexOf(HEADING)
  const from = heading < 0 ? text.length : heading + HEADING.length
  const next = text.indexOf('\n#', from)
  const to = next < 0 ? text.length : next
  // Earlier versions noted whole paragraphs as one fact.
  const facts = text.slice(from, to).replace(RECORDED, (entry, noted) =>
    eachAlone(noted)
      .map(fact => entry.replace(noted, () => fact))
      .join(''),
  )
  return { before: text.slice(0, from), facts, after: text.slice(to) }
}
