import { isDriven } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'

/** What the user has written in the wizard. */
export interface Words {
  readonly description: string
  /** The answers by their questions, in the order in which these were asked. */
  readonly answers: Readonly<Record<string, string>>
}

interface Kept {
  readonly words: Words
  /** Texts that the user has cancelled or the chief has replaced, the newest first. */
  readonly earlier: readonly Words[]
}

const PLACE = 'tavik:workflow-descriptions'
const EMPTY: Words = { description: '', answers: {} }
const NOTHING: Kept = { words: EMPTY, earlier: [] }
const MOST_EARLIER = 10

/** The texts by workflow, or under "new". They are kept while something else is shown, and after a restart. */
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
    /** Brings earlier texts back, one after the other, and then the present one again. */
    takeEarlier() {
      const [next = words, ...others] = earlier
      keep({ words: next, earlier: [...others, ...present] })
    },
    /** Removes the texts, since they have become a workflow. */
    clear: () => keep({ words: EMPTY }),
  }
}
