import type { MemoryScope, RecallHit } from '../../../../contract/index.ts'
import { fold, isMentioned, isTelling, occurrences, wordsWithin } from '../../../frame/text/index.ts'
import { ensureMemoryDirs, resolveVaultDir } from './folders.ts'
import { toldIn } from './frontmatter.ts'
import { notesIn, readNote } from './knownNotes.ts'

/** How many words of a query are looked for. Of a long one, these are the longest, since they say the most. */
const MOST_KEYWORDS = 20

/** The notes in which the query's words occur most often, of the default vault or another. */
export function recallMemory(
  query: string,
  maxResults = 5,
  scope: MemoryScope = { type: 'default' },
): RecallHit[] {
  const keywords = keywordsOf(query)
  const scoreOf = scorer(keywords)
  ensureMemoryDirs()
  return notesIn(resolveVaultDir(scope))
    .map(({ summary, text }) => ({ summary, score: scoreOf(text) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, maxResults)
    .map(({ summary: { filePath, title, agentName, agentId }, score }) => {
      const relevantExcerpt = excerpt(readNote(filePath), [...keywords.keys()])
      return { filePath, title, agentName, agentId, relevantExcerpt, score }
    })
}

/** The words to look for, and how often the query has each. Short words count only if there are no others. */
function keywordsOf(query: string): ReadonlyMap<string, number> {
  const words = wordsWithin(query)
  const telling = words.filter(isTelling)
  const times = new Map<string, number>()
  for (const word of telling.length > 0 ? telling : words) times.set(word, (times.get(word) ?? 0) + 1)
  return new Map([...times].sort(([a], [b]) => b.length - a.length).slice(0, MOST_KEYWORDS))
}

/** Inside of longer words, only a telling word says something: “history” has nothing to do with “hi”. */
const timesIn = (text: string, word: string) =>
  isTelling(word) ? occurrences(text, word) : Number(isMentioned(word, text))

/**
 * Counts how often a text has the query's words. All telling ones are looked for at once: with thousands of notes, a
 * search for each takes twice as long.
 */
function scorer(keywords: ReadonlyMap<string, number>): (text: string) => number {
  const among = (words: readonly (readonly [string, number])[], text: string) =>
    words.reduce((score, [word, times]) => score + times * timesIn(text, word), 0)
  const telling = [...keywords].filter(([word]) => isTelling(word))
  const short = [...keywords].filter(([word]) => !isTelling(word))
  // A word also counts for the shorter ones inside it, which aren't found any more.
  const worth = new Map(telling.map(([word]) => [word, among(telling, word)]))
  const asWritten = telling.map(([word]) => word.replace(/[^\p{L}\p{N}]/gu, '\\$&'))
  const words = new RegExp(asWritten.join('|') || '(?!)', 'g')
  return text => {
    let score = among(short, text)
    for (const [word] of text.matchAll(words)) score += worth.get(word) ?? 0
    return score
  }
}

/** The part of a note around the first keyword, or its beginning if that has none. */
function excerpt(text: string, keywords: readonly string[]): string {
  const told = toldIn(text)
  const words = told.split(' ')
  const found = words.findIndex(word => keywords.some(keyword => timesIn(fold(word), keyword) > 0))
  const at = words.slice(0, Math.max(0, found)).join(' ').length
  return `…${told.slice(Math.max(0, at - 60), at + 120)}…`
}
