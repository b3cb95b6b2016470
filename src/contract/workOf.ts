import type { Task } from './tasks.ts'

/** On an element of a page that shows an agent's work: the agent's id, or several of them with blanks between. */
export const WORK_OF = 'data-tvk-work-of'

/** Stands for any agent, where nobody knows whose work it is or where several have a part in it. */
export const ANYBODY = '*'

/** What is asked and graded in a study quotes the agent who learns. */
export const workOfTask = ({ agentId, agentName, meta }: Pick<Task, 'agentId' | 'agentName' | 'meta'>) =>
  meta.step?.study && meta.step.study.learner !== agentName ? ANYBODY : agentId

/** In the place of an agent's work, for a model that may not read it. */
export const KEPT_FROM_MODEL = "(text kept from you: this agent's work is for other models only)"

/** Private letters: no text has them, and no font. */
const [OPEN, WORDS, CLOSE] = ['\uf8f0', '\uf8f1', '\uf8f2']
const ENOUGH = 8

/**
 * Keeps with a text whose work it is. Each line says so by itself, and up to its end even where the text was cut: so it
 * holds for any excerpt.
 */
export function marked(agents: string, text: string): string {
  const ids = agents.split(' ').map(id => id.slice(0, ENOUGH))
  const begin = OPEN + ids.join(' ') + WORDS
  return text.replaceAll(CLOSE, '').replace(/.+/g, line => begin + line + CLOSE)
}

const MARKED = new RegExp(
  `${OPEN}([^${WORDS}\\n]*)(?:${WORDS}([^${CLOSE}\\n\\r\\u2028\\u2029]*))?${CLOSE}?`,
  'g',
)

/**
 * The text as somebody may read it from whom the work of these agents is kept. `instead` stands in its place, once for
 * all that follows one another.
 */
export function withoutMarks(text: string, hidden: readonly string[] = [], instead = ''): string {
  const isHidden = (mark: string) =>
    hidden.length > 0 && (mark === ANYBODY || hidden.some(id => id.startsWith(mark)))
  return text
    .replace(MARKED, (_marked, agents: string, words = '') =>
      agents.split(' ').some(isHidden) ? instead : words,
    )
    .split('\n')
    .filter((line, index, lines) => line !== instead || line !== lines[index - 1] || instead === '')
    .join('\n')
}
