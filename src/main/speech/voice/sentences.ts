import { getPlatformAdapter } from '../../frame/desktopAccess/index.ts'
import { SENTENCE_BREAK, splitSentences } from '../../frame/text/index.ts'

const CODE = /```[\s\S]*?```/g

/** What formatting becomes when a text is spoken. */
const MARKS: readonly (readonly [written: RegExp, heard: string])[] = [
  [CODE, ' '],
  [/`/g, ''],
  // Between figures and letters, a star multiplies.
  [/(?<![a-z\d)])\*\*([\s\S]+?)\*\*/gi, '$1'],
  [/(?<![a-z\d)*])\*(\S(?:[^*]*\S)?)\*/gi, '$1'],
  [/^#{1,6}\s+/gm, ''],
  // The rule below a table's head, the edges of its rows, and what divides their cells.
  [/^\s*\|[\s:|-]+\|\s*$/gm, ' '],
  [/^\s*\||\|\s*$/gm, ' '],
  [/\s*\|\s*/g, ', '],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/[\u{1F000}-\u{1FAFF}\u2600-\u27BF\u2B00-\u2BFF\u2190-\u21FF\u2300-\u23FF]|[\uFE00-\uFE0F]|\u200D/gu, ' '],
]
const APP_ID = /\b[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+){2,}\b/g

/** The words of a reply as they are spoken. Empty when there is nothing to be heard. */
export async function sanitizeForSpeech(raw: string): Promise<string> {
  const plain = MARKS.reduce((text, [written, heard]) => text.replace(written, heard), raw)
  const named = plain.search(APP_ID) >= 0 ? await withAppNames(plain) : plain
  const words = named
    .replace(/^[\s•\-–—*>#]+/, '')
    .replace(/\s+/g, ' ')
    .trim()
  return /[\p{L}\p{N}]/u.test(words) ? words : ''
}

async function withAppNames(text: string): Promise<string> {
  const targets = await getPlatformAdapter()
    .listTargets()
    .catch(() => [])
  return text.replace(APP_ID, id => targets.find(({ appId, name }) => appId === id && name)?.name ?? id)
}

/**
 * Cuts a text into sentences while it is being written, in the same places however it comes. What follows a full stop
 * decides whether it is one: it can stand in a number, a file's name or an address. Code is passed over.
 */
export function cutAsWritten() {
  let tail = ''
  return {
    /** The sentences that are complete with the next piece. */
    add(piece: string): string[] {
      tail = (tail + piece).replace(CODE, ' ')
      const code = tail.search(/```|`{1,2}$/)
      const words = code < 0 ? tail : tail.slice(0, code)
      const sentences = words.split(SENTENCE_BREAK)
      const unfinished = sentences.pop() ?? ''
      tail = unfinished + tail.slice(words.length)
      return sentences.filter(sentence => sentence.trim())
    },
    /** What is left when nothing follows. */
    end(): string[] {
      const rest = tail.replace(/```[\s\S]*$/, '')
      tail = ''
      return splitSentences(rest)
    },
  }
}

/** The sentences of a whole text, as they are cut while it is written. */
export function cutWhole(text: string): string[] {
  const { add, end } = cutAsWritten()
  return [...add(text), ...end()]
}
