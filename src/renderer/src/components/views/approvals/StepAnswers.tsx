import { useState } from 'react'
import { ErrorLine } from '../../../../shared/ErrorLine.tsx'
import { RegButton, useAction, useRequest } from '../../../../shared/index.ts'

const ANSWERS = {
  approve: { label: 'Approve', done: '✓ Approved' },
  skip: { label: 'Skip', done: '✓ Skipped' },
} as const

type Answer = keyof typeof ANSWERS
const NAMES = Object.keys(ANSWERS) as Answer[]

interface StepAnswersProps {
  taskId: string
  /** Its agent has chosen a branch; another one is chosen in the workflow. */
  isDecision: boolean
  isWaiting: boolean
}

/** What the user can say to a step of a workflow that waits for them. */
export function StepAnswers({ taskId, isDecision, isWaiting }: StepAnswersProps) {
  const [given, setGiven] = useState<Answer | null>(null)
  const answering = useAction(async (answer: Answer) => {
    if (await window.tavik.workflows[answer](taskId)) setGiven(answer)
    else throw new Error('This step no longer waits. Its task says what became of it.')
  })

  const { value: stuck } = useRequest(() => window.tavik.workflows.whyStuck(taskId), [taskId])

  if (given) return <p className="second">{ANSWERS[given].done}</p>
  if (!isWaiting && !answering.error && !answering.underWay) {
    return <p className="second">This step no longer waits.</p>
  }
  return (
    <>
      {NAMES.filter(answer => answer === 'approve' || !isDecision).map(answer => (
        <RegButton
          key={answer}
          regId={`approvals.${answer}.${taskId}`}
          surface="approvals"
          className="button"
          disabled={answering.underWay || !isWaiting || (answer === 'approve' && Boolean(stuck))}
          onClick={() => answering.run(answer)}
        >
          {ANSWERS[answer].label}
        </RegButton>
      ))}
      {isDecision && <p className="second">You can choose another branch in its workflow.</p>}
      <ErrorLine>{answering.error ?? stuck}</ErrorLine>
    </>
  )
}
