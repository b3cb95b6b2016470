import '../shared/tokens.css'
import '../shared/recipes.css'
import './beside.css'
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { isLongStep } from '../../contract/computerUse.ts'
import type { ApprovalDecision, CuAim, CuQuestion } from '../../contract/index.ts'
import { toTavikFileUrl } from '../shared/fileUrl.ts'
import { RegButton, useUnread } from '../shared/index.ts'
import styles from './approval.module.css'
import { CLOSING_MS, shownHere } from './content.ts'

/** The places that an action is aimed at, cut out of the model's picture, each with its point in the middle. */
function Aim({ picture, points }: CuAim) {
  return (
    <div className={styles.aim}>
      {points.map(({ x, y }, index) => (
        <div key={index === 0 ? 'from' : 'to'} className={styles.place}>
          <img
            src={toTavikFileUrl(picture)}
            alt={index === 0 ? 'The place that it means, marked' : 'Where it drags it'}
            style={{ translate: `${-x}px ${-y}px` }}
          />
        </div>
      ))}
    </div>
  )
}

function Question({ title, steps, reason, aim, flags, allLabel, isEscalation, shortcuts }: CuQuestion) {
  const [answer, setAnswer] = useState<ApprovalDecision | null>(null)
  const isUnread = useUnread()
  const decide = (decision: ApprovalDecision) => {
    setAnswer(decision)
    setTimeout(window.tavikApproval.send, CLOSING_MS, decision)
  }
  const button = (decision: ApprovalDecision, words: string) => (
    <RegButton
      regId={`cuApproval.${decision}`}
      surface="cuApproval"
      className={`button ${styles[decision]}`}
      disabled={answer !== null || isUnread}
      onClick={() => decide(decision)}
    >
      {words}
    </RegButton>
  )
  const hints = Object.entries(shortcuts).map(([what, keys]) => `${what} ${keys}`)

  return (
    <main className={styles.question} data-escalation={isEscalation || undefined}>
      <h1 className={`caption ${styles.title}`}>{title}</h1>
      {aim && <Aim {...aim} />}
      <div className={styles.about}>
        <ol className={`plain ${styles.steps}`}>
          {steps.map((step, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they never change
            <li key={index} data-long={isLongStep(step) || undefined}>
              {step}
            </li>
          ))}
        </ol>
        <p className={`second ${styles.reason}`}>{reason}</p>
        {flags.length > 0 && <p className={`value ${styles.flags}`}>flagged: {flags.join(', ')}</p>}
      </div>
      <div className={styles.answers}>
        {button('approve', 'APPROVE')}
        {button('decline', 'DECLINE')}
        {allLabel && button('approve-all', allLabel)}
      </div>
      {allLabel && !isEscalation && (
        <p className={styles.hints}>“All” also approves this task’s later steps</p>
      )}
      {hints.length > 0 && <p className={styles.hints}>{hints.join(' · ')}</p>}
    </main>
  )
}

createRoot(document.getElementById('root') as HTMLElement).render(<Question {...shownHere<CuQuestion>()} />)
