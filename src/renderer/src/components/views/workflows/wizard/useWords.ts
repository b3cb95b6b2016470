import { isDriven } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'

/** What the user has written for the generator. */
export interface Words {
  readonly description: string
  /** To its questions, by these, in the order in which they were asked. */
  readonly answers: Readonly<Record<string, string>>
}

interface Kept {
  readonly words: Words
  /** What the user has cancelled, or the chief has written over, the newest first. */
  readonly earlier: readonly Words[]
}

const PLACE = 'tavik:workflow-descriptions'
const EMPTY: Words = { description: '', answers: {} }
const NOTHING: Kept = { words: EMPTY, earlier: [] }
const MOST_EARLIER = 10

/** By the workflow that is to be changed, or "new". It outlives a look elsewhere, and the application. */
const kept = createValue<Readonly<Record<string, Kept>>>(JSON.parse(localStorage.getItem(PLACE) ?? '{}'))

export function useWords(subject: string) {
  const { words, earlier } = kept.useValue()[subject] ?? NOTHING
  const present = words.description.trim() ? [words] : []
  const setAside = [...present, ...earlier].slice(0, MOST_EARLIER)

  function keep(change: Partial<Kept>): void {
    kept.set({ ...kept.get(), [subject]: { words, earlier, ...change } })
    try {
      localStorage.setItem(PLACE, JSON.stringify(kept.get()))
    } catch (error) {
      console.warn('[Workflows] The description lasts only as long as this page:', error)
    }
  }

  return {
    words,
    hasEarlier: earlier.length > 0,
    describe(description: string) {
      if (isDriven()) keep({ words: { ...EMPTY, description }, earlier: setAside })
      else keep({ words: { ...words, description } })
    },
    answer: (question: string, answer: string) =>
      keep({ words: { ...words, answers: { ...words.answers, [question]: answer } } }),
    cancel: () => keep({ words: EMPTY, earlier: setAside }),
    /** One after another, then the present ones again. */
    takeEarlier() {
      const [next = words, ...others] = earlier
      keep({ words: next, earlier: [...others, ...present] })
    },
    /** They have become a workflow. */
    clear: () => keep({ words: EMPTY }),
  }
}
