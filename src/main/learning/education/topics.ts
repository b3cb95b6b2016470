import type { Curriculum } from '../../../contract/index.ts'
import { oneLine } from '../../frame/storage/index.ts'
import { fold, wordsOf } from '../../frame/text/index.ts'

const KNOWN_BY = 'KNOWN BY'

/** Has HR add to its guidance by what a task on the subject is known. Only such tasks follow the guidance. */
export const ASK_FOR_TOPICS = `\
Then write one last line that begins with "${KNOWN_BY}:". The agent is given your guidance only with requests that contain one of the words and phrases on it. Imagine 50 requests on this subject, from experts and from laymen who describe a trouble in their own words, and name what gives each of them away: 50-80 words and phrases in all, separated by commas.
- Things, parts, materials, tools, faults, forms and methods, in the language in which the subject is named above and in that of the excerpts.
- Each in all its forms, such as singular and plural. Stars stand for the rest of a word, where whatever it may be belongs to the subject: "tomato*", in German "*tomate*".
- Also words that have another meaning, if most people who use them mean this subject.
- No word that requests on other subjects have as well, such as "repair", "plan", "tool", "price" or "customer".`

/** Models put signs of their own around these words, and some make a list of what follows. */
const KNOWN_LINE = new RegExp(`^[^\\p{L}\\n]*${KNOWN_BY}[^\\p{L}\\p{N}*]*`, 'imu')
const BULLET = /^(?:\d+[.)]\s|[*•-]\s|[^\p{L}\p{N}*])+/u
/** Such as "the" and "for", but not "VAT" or "tax*". Within words, three letters stand for anything: "*tax*" is in "syntax". */
const SHORT = /^(?!\p{L}{3}\*)\*?\p{Script=Latin}(?:\p{Script=Latin}?|\p{Ll}{2})\*?$/u

/** HR's guidance, and the words and phrases that it has named. */
export function partsOfGuidance(answer: string): {
  readonly guidance: string
  readonly topics: readonly string[]
} {
  const [before = '', after = ''] = answer.split(KNOWN_LINE)
  const [list = '', ...others] = after
    .replaceAll('**', '')
    .trim()
    .split(/\n\s*\n/)
  const topics = list
    .split(/[\n,;·、，；]/)
    .map(each => each.replace(BULLET, '').replace(/[^\p{L}\p{M}\p{N}*]+$/u, ''))
    .filter(each => wordsOf(fold(each)).length > 0 && !SHORT.test(each))
  return { guidance: [before.trim(), ...others].join('\n\n').trim(), topics }
}

/**
 * By what a task on the subject of a curriculum is known: its title and those of its modules, and what HR has named. A
 * module's title of one word is often "Basics" or "Overview", so that it is left to HR.
 */
export function withTitles(
  topics: readonly string[],
  { domain, chosen_path, modules }: Curriculum,
): readonly string[] {
  const titles = modules
    .filter(({ path_label, title }) => path_label === chosen_path && wordsOf(fold(title)).length > 1)
    .map(({ title }) => title)
  const all = [domain, ...titles, ...topics].map(oneLine)
  return all.filter((topic, index) => all.findIndex(other => fold(other) === fold(topic)) === index)
}
