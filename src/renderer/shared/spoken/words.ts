import type { ProposalDetail } from '../../../contract/index.ts'
import { deedInWords } from '../conversation/ActionLine.tsx'
import { type Entry, isWaiting, type Said } from '../conversation/entry.ts'
import { wholeHtml } from '../markdown/wholeHtml.tsx'
import { announce } from './Announcements.tsx'

/** Has a screen reader say what has come into a conversation, once it is finished. The user knows their own words. */
export function announceEntry(entry: Entry, isElsewhere = false): void {
  if (entry.by === 'user' || (entry.by === 'chief' && entry.isLive)) return
  announce(async () => {
    const words = await wordsOf(entry)
    return words && isElsewhere ? `In another conversation: ${words}` : words
  })
}

/** The words for an entry, with everything that is shown below its text. */
async function wordsOf(entry: Entry): Promise<string> {
  if (entry.by === null) return entry.action ? `${entry.action}: ${entry.text}` : entry.text
  const { text, brief, cutOff, failure, mark, undone } = entry
  const deeds = (entry.actions ?? []).flatMap(action => (action.deed ? deedInWords(action) : []))
  const parts = [text && (await heard(text)), brief, cutOff?.why, failure, ...deeds, undone ?? mark]
  const said = [...parts, ...questionOf(entry)].filter(Boolean).join('\n')
  return said && `Kaelo: ${said}`
}

function questionOf(entry: Said): string[] {
  if (!isWaiting(entry)) return []
  const { proposal, task } = entry
  const details = proposal?.details?.flatMap(inWords) ?? []
  const title = proposal?.title ?? task?.proposal.goal ?? 'Choose what becomes work.'
  return [`Waits for you: ${title}`, ...details]
}

const inWords = ({ label, value, present, parts = [] }: ProposalDetail): string[] => [
  `${label}: ${value}${present === undefined ? '' : `, instead of ${present}`}`,
  ...parts.flatMap(inWords),
]

const CELLS = 'th:not(:last-child), td:not(:last-child)'
const BLOCKS = 'p, li, pre, tr, h1, h2, h3, h4, h5, h6, br'

/** A text with Markdown as it is read out, without the signs. */
async function heard(markdown: string): Promise<string> {
  const { body } = new DOMParser().parseFromString(await wholeHtml(markdown), 'text/html')
  for (const cell of body.querySelectorAll(CELLS)) cell.append(', ')
  for (const block of body.querySelectorAll(BLOCKS)) block.after('\n')
  return (body.textContent ?? '').replace(/\s*\n\s*/g, '\n').trim()
}
