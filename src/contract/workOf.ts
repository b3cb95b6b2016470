import type { Task } from './tasks.ts'

/**
 * The attribute of page elements that show an agent's work. It has the agent's id, or several with blanks between them.
 */
export const WORK_OF = 'data-tvk-work-of'

/** Stands for any agent, if nobody knows whose work it is, or if it is that of several. */
export const ANYBODY = '*'

/**
 * Strangers are one more author: whoever wrote a page, a mail or a tool's answer. What a model has read of them may
 * speak from whatever it writes next.
 */
export const STRANGERS = 'stranger'

/** Whether strangers are among these authors. */
export const isByStrangers = (authors: string): boolean => authors.split(' ').includes(STRANGERS)

/**
 * The agent whose work a task's text shows. In a study, questions and grades also quote the agent who learns, so it can
 * be anybody's. What came from a service or from the web has strangers' words in it, as has what was studied there, and
 * what Kaelo ordered after reading them.
 */
export function workOfTask({
  agentId,
  agentName,
  meta,
}: Pick<Task, 'agentId' | 'agentName' | 'meta'>): string {
  const { step, webSearchUsed, providerUsed = '' } = meta
  const author = step?.study && step.study.learner !== agentName ? ANYBODY : agentId
  const isFromOutside =
    webSearchUsed ||
    meta.isFromOutside ||
    step?.isFromOutside ||
    step?.study ||
    /^(?:platform|mcp):/.test(providerUsed)
  return isFromOutside ? `${author} ${STRANGERS}` : author
}

/** Stands in place of an agent's work, for a model that may not read it. */
export const KEPT_FROM_MODEL = "(text kept from you: this agent's work is for other models only)"

/** Signs that mark an agent's work inside a text. They are from a private range, so no text and no font has them. */
const [OPEN, WORDS, CLOSE] = ['\uf8f0', '\uf8f1', '\uf8f2']
const ENOUGH = 8

/**
 * Marks a text as the work of agents. Each line is marked separately, and stays so if it is cut, so that every part of
 * the text is marked.
 */
export function markedAsWorkOf(agents: string, text: string): string {
  const ids = agents.split(' ').map(id => id.slice(0, ENOUGH))
  const begin = OPEN + ids.join(' ') + WORDS
  return text.replaceAll(CLOSE, '').replace(/.+/g, line => begin + line + CLOSE)
}

/** A sentence of ours. What stands in quotation marks there can be a name out of anybody's work. */
export const withQuotesMarked = (sentence: string): string =>
  sentence.replace(/“[^”]+”/g, quoted => markedAsWorkOf(ANYBODY, quoted))

/** How a file says it, which people read, too: from here to its end, the line is the work of these agents. */
const IN_FILE = new RegExp(`<!-- work of ([\\w* -]+?) -->([^${CLOSE}\\n]*)`, 'g')

/** As `markedAsWorkOf`, for a line that is kept in a file. */
export function markedInFile(agents: string, text: string): string {
  const ids = new Set(agents.split(' ').map(id => id.slice(0, ENOUGH)))
  return agents ? `<!-- work of ${[...ids].join(' ')} -->${text}` : text
}

/** The text of a file with the marks that are used everywhere else. One around the whole text ends where these begin. */
export const withMarks = (text: string): string =>
  text.replace(IN_FILE, (_noted, agents: string, words: string) => CLOSE + markedAsWorkOf(agents, words))

const MARKED = new RegExp(
  `${OPEN}([^${WORDS}\\n]*)(?:${WORDS}([^${CLOSE}\\n\\r\\u2028\\u2029]*))?${CLOSE}?`,
  'g',
)

/**
 * A text without its marks. The work of the `hidden` agents is replaced by `instead`, which stands only once for
 * several lines in a row.
 */
export function withoutMarks(text: string, hidden: readonly string[] = [], instead = ''): string {
  return withMarks(text)
    .replace(MARKED, (_marked, agents: string, words = '') => (isKept(agents, hidden) ? instead : words))
    .replaceAll(CLOSE, '')
    .split('\n')
    .filter((line, index, lines) => line !== instead || line !== lines[index - 1] || instead === '')
    .join('\n')
}

/** Whether a text by or about these agents may say something about the work of those that are hidden. */
export const isKept = (agents: string, hidden: readonly string[]): boolean =>
  hidden.length > 0 &&
  agents
    .split(' ')
    .filter(Boolean)
    .some(mark => hidden.some(id => id.startsWith(mark) || (mark === ANYBODY && id !== STRANGERS)))

/** The words in a text that are the work of some agents. */
export const workIn = (text: string, agents: readonly string[]): string[] =>
  [...withMarks(text).matchAll(MARKED)].flatMap(([, by = '', words = '']) =>
    isKept(by, agents) ? words : [],
  )

/** Whose work somebody has read in a text from whom the work of some is kept. What they write then may quote it. */
export const readIn = (text: string, hidden: readonly string[]): string[] =>
  [...withMarks(text).matchAll(MARKED)].flatMap(([, agents = '']) =>
    isKept(agents, hidden) ? [] : agents.split(' '),
  )
