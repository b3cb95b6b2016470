import { useState } from 'react'
import { StateGlyph } from '../../../../../shared/icons.tsx'
import { RegField } from '../../../../../shared/index.ts'
import { ErrorLine } from '../../../controls/ErrorLine.tsx'
import { Btn } from '../form/Btn.tsx'
import type { AnswerKind, PendingItem } from './live.ts'
import styles from './RunPanel.module.css'

export type AnswerTo = (taskId: string, answered: AnswerKind, branch?: string) => Promise<unknown>

const ANSWERED: Readonly<Record<AnswerKind, string>> = {
  approve: 'Approved',
  skip: 'Skipped',
  cancel: 'Cancelled',
  override: 'Branch overridden',
}

interface PendingCardProps {
  item: PendingItem
  /** What the ids of its controls end in. */
  end: string
  answer: AnswerTo
}

/** A step that waits for the user, with what they can say to it. */
export function PendingCard({ item, end, answer }: PendingCardProps) {
  const { taskId, agentName, stepOrder, answered, refusal } = item
  const say = (answered: AnswerKind) => () => answer(taskId, answered)
  if (answered) {
    return (
      <div className={styles.card} data-answered>
        ✓ {ANSWERED[answered]} — running {agentName} Step {stepOrder}… ⟳
      </div>
    )
  }
  if (item.kind === 'approval') {
    return (
      <div className={styles.card}>
        <span className={styles.what}>
          <StateGlyph state="waiting" /> {agentName} — Step {stepOrder}
        </span>
        <div className={styles.buttons}>
          <Btn regId={`workflows.run-approve${end}`} onClick={say('approve')}>
            Approve
          </Btn>
          <Btn regId={`workflows.run-skip${end}`} variant="ghost" onClick={say('skip')}>
            Skip
          </Btn>
          <Btn regId={`workflows.run-cancel${end}`} variant="danger" onClick={say('cancel')}>
            Cancel
          </Btn>
        </div>
        <ErrorLine>{refusal}</ErrorLine>
      </div>
    )
  }
  return (
    <div className={styles.card}>
      <span className={styles.what}>
        ◈ {agentName} → <strong>{item.agentBranch}</strong>
      </span>
      <div className={styles.buttons}>
        <Btn regId={`workflows.run-decision-approve${end}`} onClick={say('approve')}>
          Approve
        </Btn>
        <Btn regId={`workflows.run-decision-cancel${end}`} variant="danger" onClick={say('cancel')}>
          Cancel
        </Btn>
      </div>
      <Override end={end} onSend={branch => answer(taskId, 'override', branch)} />
      <ErrorLine>{refusal}</ErrorLine>
    </div>
  )
}

function Override({ end, onSend }: { end: string; onSend(branch: string): unknown }) {
  const [branch, setBranch] = useState('')
  const send = () => (branch.trim() ? onSend(branch.trim()) : undefined)
  return (
    <div className={styles.buttons}>
      <RegField
        regId={`workflows.override-branch-2${end}`}
        surface="workflows"
        className="field small"
        placeholder="Override branch…"
        value={branch}
        onChange={event => setBranch(event.target.value)}
        onKeyDown={event => {
          if (event.key === 'Enter') void send()
        }}
      />
      <Btn regId={`workflows.override${end}`} variant="ghost" onClick={send}>
        Override
      </Btn>
    </div>
  )
}
