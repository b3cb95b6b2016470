import { isDriven } from '../../../../../shared/index.ts'
import { useBegun } from '../../../../lib/useBegun.ts'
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

/** Where earlier versions kept them, for all workspaces together. */
const FORMER_PLACE = 'tavik:workflow-descriptions'
const EMPTY: Words = { description: '', answers: {} }
const NOTHING: Kept = { words: EMPTY, earlier: [] }
const MOST_EARLIER = 10

/** The texts by workflow, or under "new". They are kept while something else is shown, and after a restart. */
const kept = createValue<Readonly<Record<string, Kept>>>({})
const begunWords = {
  name: 'workflow-descriptions',
  now: () => (Object.keys(kept.get()).length > 0 ? kept.get() : null),
  resume: kept.set,
  follow(tell: () => void) {
    kept.set({ ...JSON.parse(localStorage.getItem(FORMER_PLACE) ?? '{}'), ...kept.get() })
    localStorage.removeItem(FORMER_PLACE)
    kept.follow(tell)
  },
}

export function useWords(subject: string) {
  useBegun(begunWords)
  const { words, earlier } = kept.useValue()[subject] ?? NOTHING
  const present = words.description.trim() ? [words] : []
  const setAside = [...present, ...earlier].slice(0, MOST_EARLIER)

  const keep = (change: Partial<Kept>) =>
    kept.set({ ...kept.get(), [subject]: { words, earlier, ...change } })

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
