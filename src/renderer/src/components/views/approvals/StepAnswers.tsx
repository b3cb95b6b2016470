import { useEffect, useState } from 'react'
import { ErrorLine, RegButton, useAction, useRequest } from '../../../../shared/index.ts'
import { announce } from '../../../../shared/spoken/Announcements.tsx'
import { passFocus } from '../../controls/passFocus.ts'
import { ANSWERED } from '../workflows/runs/live.ts'

const ANSWERS = { approve: 'Approve', skip: 'Skip' } as const

type Answer = keyof typeof ANSWERS
const NAMES = Object.keys(ANSWERS) as Answer[]

interface StepAnswersProps {
  taskId: string
  /** How often the step had been corrected when it was shown here. */
  corrected: number | undefined
  /** The id of the element that says which step this is. */
  describedBy: string
  /**
   * Whether the step is a decision, for which its agent has chosen a branch. The user can choose another one only in
   * the workflow.
   */
  isDecision: boolean
  isWaiting: boolean
}

/** The buttons with which the user answers a step that waits. */
export function StepAnswers({ taskId, corrected, describedBy, isDecision, isWaiting }: StepAnswersProps) {
  const [given, setGiven] = useState<Answer | null>(null)
  const answering = useAction(async (answer: Answer) => {
    const { approve, skip } = window.tavik.workflows
    if (!(await (answer === 'approve' ? approve(taskId, corrected) : skip(taskId))))
      throw new Error('This step no longer waits. Its task says what became of it.')
    setGiven(answer)
    announce(`${ANSWERED[answer]}.`)
  })
  // The pressed button is gone. Somebody who has pressed it with a key gets the focus at the same entry.
  useEffect(() => {
    if (given) passFocus(`approvals.open.${taskId}`, null)
  }, [given, taskId])

  const { value: stuck } = useRequest(() => window.tavik.workflows.whyStuck(taskId), [taskId, corrected])

  if (given) return <p className="second">✓ {ANSWERED[given]}</p>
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
          aria-describedby={describedBy}
          disabled={answering.underWay || !isWaiting || (answer === 'approve' && Boolean(stuck))}
          onClick={() => answering.run(answer)}
        >
          {ANSWERS[answer]}
        </RegButton>
      ))}
      {isDecision && <p className="second">You can choose another branch in its workflow.</p>}
      <ErrorLine>{answering.error ?? stuck}</ErrorLine>
    </>
  )
}
