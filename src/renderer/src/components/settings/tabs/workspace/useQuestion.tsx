import { type ReactNode, useState } from 'react'
import { createPortal } from 'react-dom'
import { Confirmation } from '../../../layers/Confirmation.tsx'

interface Question {
  readonly title: string
  readonly text: ReactNode
  readonly action: string
  /** Carries the action out. If it fails, the question shows the error. */
  carryOut(): unknown
}

const NONE: Question = { title: '', text: '', action: '', carryOut() {} }

/** Asks the user before something is done. Answers a function that asks, and the element with the question. */
export function useQuestion(): [ask: (question: Question) => void, question: ReactNode] {
  const [question, setQuestion] = useState<Question | null>(null)
  const { title, text, action, carryOut } = question ?? NONE
  // Drawn outside of the drawer, since that moves everything inside it, even what is fixed to the window.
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
