/*
 * Finds notes by the words of a query. The index holds each note as word numbers, which are scored
 * against the weights of the keywords; only the best notes are then read again in full for their
 * title, agent and excerpt.
 */
import { readFileSync } from 'node:fs'
import type { MemoryScope, RecallHit } from '../../../contract/index.ts'
import { parseFrontmatter } from '../../artifacts/index.ts'
import { ensureMemoryDirs, resolveVaultDir } from './folders.ts'
import { extractTitle, toldIn } from './frontmatter.ts'
import { knownFiles } from './knownFiles.ts'
import { fold, SHORTEST, scoreOf, weigh, wordsOf } from './words.ts'

const indexed = knownFiles(path => wordsOf(readFileSync(path, 'utf8')))

/** The notes in which the query's words occur most often, of the default vault or another. */
export function recallMemory(
  query: string,
  maxResults = 5,
  scope: MemoryScope = { type: 'default' },
): RecallHit[] {
  const keywords = keywordsOf(query)
  if (keywords.length === 0) return []
  ensureMemoryDirs()
  const files = indexed(resolveVaultDir(scope))
  // Has to follow the indexing: that may add words to the shared vocabulary, and the weights have
  // one place for each word known by now.
  const weights = weigh(keywords)
  // A keyword also counts inside longer words: for "plan", a note with "plan" twice and "planning"
  // once scores 3.
  return files
    .map(({ name, path, content }) => ({ name, path, score: scoreOf(content, weights) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, maxResults)
    .map(({ name, path, score }) => {
      const text = readFileSync(path, 'utf8')
      return {
        filePath: path,
        title: extractTitle(name, text),
        agentName: parseFrontmatter(text).agent || 'Unknown',
        relevantExcerpt: excerpt(text, keywords),
        score,
      }
    })
}

function keywordsOf(query: string): string[] {
  const plain = fold(query).replace(/[^a-z0-9\s]/g, '')
  return plain.split(/\s+/).filter(word => word.length >= SHORTEST)
}

/** What stands around the first keyword that the note tells of; its beginning when they occur elsewhere. */
function excerpt(text: string, keywords: readonly string[]): string {
  // Folding keeps positions only in composed text, so a place found in the folded copy fits this
  // one too.
  const told = toldIn(text).normalize('NFC')
  const folded = fold(told)
  // The first keyword in the query's order wins, not the earliest in the text. Without a match the
  // empty string gives 0, the beginning.
  const at = folded.indexOf(keywords.find(word => folded.includes(word)) ?? '')
  return `…${told.slice(Math.max(0, at - 60), at + 120)}…`
}
