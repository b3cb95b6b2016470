/*
 * Draws the steps of workflow runs that wait for the user, and passes each answer to the `answer`
 * function it is given. `PendingCards` counts the open ones and gives each card the end of its
 * control ids. A card shows either `Question`, with its buttons, or a line saying what was
 * answered. The same answers can also come through the control that each card registers, so both
 * ways end in the same function.
 */
import { memo, useRef, useState } from 'react'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { StateGlyph } from '../../../../../shared/icons.tsx'
import {
  RegClickable,
  RegField,
  requireAccepted,
  stopSlipped,
  useControl,
} from '../../../../../shared/index.ts'
import { counted } from '../../../../lib/wording.ts'
import { openTask } from '../../../task/openTask.ts'
import { StepQuestion } from '../../../work/StepQuestion.tsx'
import { Btn } from '../form/Btn.tsx'
import { ANSWERED, type AnswerKind, idEnd, type PendingItem } from './live.ts'
import { Origin } from './Origin.tsx'
import styles from './RunPanel.module.css'

/**
 * `branch` is passed along with an override. The buttons for approving, skipping and cancelling
 * leave it out.
 */
export type AnswerTo = (taskId: string, answered: AnswerKind, branch?: string) => Promise<unknown>

interface PendingCardsProps {
  /**
   * The items to draw here. The id ends are worked out against `waiting` instead, so they don't
   * depend on which cards this list happens to show.
   */
  items: readonly PendingItem[]
  /** All steps of the workflow that wait for the user. */
  waiting: readonly PendingItem[]
  answer: AnswerTo
  /** The ids of the workflow's agents. Only needed if nothing around the cards says whose work they show. */
  team?: string
}

/** The cards of all steps that wait. The list scrolls, so that what is below it stays within reach. */
export function PendingCards({ items, waiting, answer, team }: PendingCardsProps) {
  if (items.length === 0) return null
  // Answered items keep their card but aren't counted. A single card gets no heading, nor does a
  // list in which everything is answered.
  const open = items.filter(({ answered }) => !answered).length
  return (
    <section className={styles.waiting} aria-label="Waiting for you">
      {items.length > 1 && open > 0 && (
        <h3 className="caption">{counted(open, 'waits for you', 'wait for you')}</h3>
      )}
      <div className={styles.cards}>
        {items.map(item => (
          <PendingCard key={item.taskId} item={item} end={idEnd(item, waiting)} answer={answer} team={team} />
        ))}
      </div>
    </section>
  )
}

interface PendingCardProps {
  item: PendingItem
  /** The end of the ids of its controls. */
  end: string
  /**
   * Should keep its identity between renders: `memo` compares props shallowly, so a new function
   * each time would draw all cards again.
   */
  answer: AnswerTo
  team: string | undefined
}

/**
 * A step that waits for the user, with the buttons for their answer. There can be hundreds, so each is drawn again only
 * if it has changed.
 */
const PendingCard = memo(function PendingCard({ item, end, answer, team }: PendingCardProps) {
  const { taskId, agentName, stepOrder, answered } = item
  const card = useRef<HTMLDivElement>(null)
  // With this control, the chief can answer exactly the step that its user was asked about.
  useControl(
    { id: `workflows.waiting.${taskId}`, surface: 'workflows', kind: 'button', label: agentName },
    {
      getEl: () => card.current,
      invoke: async input => {
        const { answer: said, branch } = input as { answer: AnswerKind; branch?: string }
        // The control stays registered after an answer, while the buttons are gone. Without this
        // check, a second answer could be sent for the same step.
        return requireAccepted(answered ? ANSWERED_ALREADY : answer(taskId, said, branch))
      },
      readState: () => ({ present: card.current !== null, answered }),
    },
  )
  return (
    <div ref={card} className={styles.card} data-answered={answered} onClickCapture={stopSlipped}>
      {answered ? (
        `✓ ${ANSWERED[answered]} — running ${agentName} Step ${stepOrder}… ⟳`
      ) : (
        <Question item={item} end={end} answer={answer} team={team} />
      )}
    </div>
  )
})

/**
 * Has the shape of a refused outcome, so `requireAccepted` can take it in place of what `answer`
 * returns.
 */
const ANSWERED_ALREADY = { ok: false, error: 'That step has been answered already.' }

function Question({ item, end, answer, team }: PendingCardProps) {
  const { taskId, agentName, stepOrder, origin, request, refusal } = item
  // Returns a handler for one kind of answer, so that the click event isn't passed on as an
  // argument.
  const say = (answered: AnswerKind) => () => answer(taskId, answered)
  const decides = item.kind === 'decision'
  // Keeps the ids of the two kinds apart: approving gives `workflows.run-decision-approve` for a
  // decision and `workflows.run-approve` for an approval, each followed by `end`.
  const regId = decides ? 'workflows.run-decision' : 'workflows.run'
  return (
    <>
      <RegClickable
        as="button"
        regId={`workflows.waiting-task.${taskId}`}
        surface="workflows"
        title="Show what it is to do"
        className={styles.what}
        onClick={() => openTask(taskId)}
      >
        {decides ? (
          <>
            ◈ {agentName} → <strong data-tvk-work-of={team}>{item.agentBranch}</strong>
          </>
        ) : (
          <>
            <StateGlyph state="waiting" /> {agentName} — Step {stepOrder}
          </>
        )}
        <span className={styles.origin} data-tvk-work-of={team}>
          <Origin of={origin} />
        </span>
      </RegClickable>
      {item.kind === 'approval' && !item.question && (
        <p className={`second ${styles.request}`} dir="auto" data-tvk-work-of={team}>
          {request}
        </p>
      )}
      {item.kind === 'approval' && item.question && (
        <div data-tvk-work-of={team}>
          <StepQuestion question={item.question} taskId={taskId} surface="workflows" />
        </div>
      )}
      <div className={`${styles.buttons} ${item.kind === 'approval' ? styles.answers : ''}`}>
        <Btn regId={`${regId}-approve${end}`} onClick={say('approve')}>
          Approve
        </Btn>
        {!decides && (
          <Btn regId={`${regId}-skip${end}`} variant="ghost" onClick={say('skip')}>
            Skip
          </Btn>
        )}
        <Btn regId={`${regId}-cancel${end}`} variant="danger" onClick={say('cancel')}>
          Cancel
        </Btn>
      </div>
      {decides && <Override end={end} onSend={branch => answer(taskId, 'override', branch)} />}
      <ErrorLine>{refusal}</ErrorLine>
    </>
  )
}

/**
 * Lets the user name another branch than the one the agent chose. The text is kept here, so typing
 * doesn't draw the whole card again.
 */
function Override({ end, onSend }: { end: string; onSend(branch: string): unknown }) {
  const [branch, setBranch] = useState('')
  // Spaces around the name are dropped: “ Yes ” is sent as “Yes”. If nothing else is left, nothing
  // is sent, whether by button or by Enter.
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
          // There is no form around the field that would submit on Enter, so the key is handled
          // here.
          if (event.key === 'Enter') void send()
        }}
      />
      <Btn regId={`workflows.override${end}`} variant="ghost" onClick={send}>
        Override
      </Btn>
    </div>
  )
}
