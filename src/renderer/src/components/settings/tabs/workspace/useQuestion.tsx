import { type ReactNode, useState } from 'react'
import { createPortal } from 'react-dom'
import { Confirmation } from '../../../layers/Confirmation.tsx'

interface Question {
  readonly title: string
  readonly text: ReactNode
  readonly action: string
  /** Its failure stands in the question. */
  carryOut(): unknown
}

const NONE: Question = { title: '', text: '', action: '', carryOut() {} }

/** For what is done only once the user agrees: a function that asks, and the place where the question appears. */
export function useQuestion(): [ask: (question: Question) => void, question: ReactNode] {
  const [question, setQuestion] = useState<Question | null>(null)
  const { title, text, action, carryOut } = question ?? NONE
  // Over the drawer, not in it: the drawer moves what is fixed within it.
  const element = createPortal(
    <Confirmation
      open={question !== null}
      regId="settings.workspace-question"
      title={title}
      action={action}
      onConfirm={carryOut}
      onClose={() => setQuestion(null)}
    >
      {text}
    </Confirmation>,
    document.body,
  )
  return [setQuestion, element]
}
