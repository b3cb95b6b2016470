import { isDriven } from '../../../../../shared/index.ts'
import { createValue } from '../../../../lib/value.ts'

/** What the user has written for the generator. */
export interface Words {
  readonly description: string
  /** To its questions, by these, in the order in which they were asked. */
  readonly answers: Readonly<Record<string, string>>
}

interface Kept extends Words {
  /** What they have cancelled, or the chief has written over. */
  readonly setAside?: Words
}

const PLACE = 'tavik:workflow-descriptions'
const NOTHING: Words = { description: '', answers: {} }

/** By the workflow that is to be changed, or "new". It outlives a look elsewhere, and the application. */
const kept = createValue<Readonly<Record<string, Kept>>>(JSON.parse(localStorage.getItem(PLACE) ?? '{}'))

function keep(subject: string, words: Kept): void {
  kept.set({ ...kept.get(), [subject]: words })
  try {
    localStorage.setItem(PLACE, JSON.stringify(kept.get()))
  } catch (error) {
    console.warn('[Workflows] The description lasts only as long as this page:', error)
  }
}

export function useWords(subject: string) {
  const { setAside, ...words }: Kept = kept.useValue()[subject] ?? NOTHING
  return {
    words,
    setAside,
    describe(description: string) {
      const isReplaced = isDriven() && words.description !== ''
      keep(
        subject,
        isReplaced ? { ...NOTHING, description, setAside: words } : { ...words, description, setAside },
      )
    },
    answer(question: string, answer: string) {
      keep(subject, { ...words, answers: { ...words.answers, [question]: answer }, setAside })
    },
    cancel: () => keep(subject, { ...NOTHING, setAside: words.description ? words : setAside }),
    takeBack: () => keep(subject, setAside ?? words),
    /** They have become a workflow. */
    clear: () => keep(subject, { ...NOTHING, setAside }),
  }
}
