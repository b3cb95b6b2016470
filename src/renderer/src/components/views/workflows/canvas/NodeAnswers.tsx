/*
 * Shows what a waiting step asks and sends the user's answer on by task id. Both kinds of item can
 * be approved or cancelled. A decision also shows the branch the agent chose and lets the user
 * name another, while an approval can be skipped and may show the start of its question. Answers
 * and selection go through the tools that the canvas provides, so nothing here changes the
 * workflow directly.
 */
import { useState } from 'react'
import type { ActionQuestion } from '../../../../../../contract/index.ts'
import { RegButton, RegClickable, RegField, stopSlipped } from '../../../../../shared/index.ts'
import type { PendingItem } from '../runs/live.ts'
import { Origin } from '../runs/Origin.tsx'
import { useNodeTools } from './context.ts'
import styles from './nodes.module.css'

/**
 * The buttons in a node with which the user answers a step that waits. Pressing them neither selects nor drags the
 * node.
 */
export function NodeAnswers({ item, end, agentId }: { item: PendingItem; end: string; agentId: string }) {
  const { current: tools } = useNodeTools()
  const decides = item.kind === 'decision'
  // Keeps the control names of decisions and approvals apart. With an `end` of "-x", Approve is
  // "workflows.approve-2-x" for a decision and "workflows.approve-x" for an approval. Skip uses
  // the bare `end`, since decisions don't have it.
  const own = (decides ? '-2' : '') + end
  // Returns a handler instead of answering, so that it can be called while rendering and the
  // answer is sent only on a press.
  const say = (answer: 'approve' | 'skip' | 'cancel') => () => tools.answer(item.taskId, answer)
  // React Flow leaves elements with the classes `nodrag` and `nopan` out of dragging and panning.
  // The click is stopped at this group, after the buttons inside have had it, because the canvas
  // would otherwise take it as a click on the node and toggle its selection.
  return (
    <RegClickable
      regId={`workflows.ctrl${own}`}
      surface="workflows"
      role="group"
      tabIndex={-1}
      data-tvk-work-of={agentId}
      aria-label={`${item.agentName} waits for you`}
      className={`nodrag nopan ${styles.answers}`}
      onClickCapture={stopSlipped}
      onClick={event => event.stopPropagation?.()}
    >
      {decides && (
        <span className={styles.choice}>
          → <strong>{item.agentBranch}</strong>
        </span>
      )}
      <span className={styles.origin}>
        <Origin of={item.origin} />
      </span>
      {item.kind === 'approval' && item.question && (
        <Beginning question={item.question} end={end} stepId={item.stepId} />
      )}
      <span className={styles.buttons}>
        <RegButton
          regId={`workflows.approve${own}`}
          surface="workflows"
          className={`button small ${styles.approve}`}
          onClick={say('approve')}
        >
          Approve
        </RegButton>
        {!decides && (
          <RegButton
            regId={`workflows.skip${end}`}
            surface="workflows"
            className={`button small ${styles.skip}`}
            onClick={say('skip')}
          >
            Skip
          </RegButton>
        )}
        <RegButton
          regId={`workflows.cancel${own}`}
          surface="workflows"
          className={`button small bare ${styles.cancel}`}
          onClick={say('cancel')}
        >
          Cancel
        </RegButton>
      </span>
      {decides && <Override taskId={item.taskId} end={end} />}
      {item.refusal && <span className={styles.refusal}>{item.refusal}</span>}
    </RegClickable>
  )
}

/** The first lines of what a step is going to do. All of it stands in the panel, where there is room for it. */
function Beginning({ question, end, stepId }: { question: ActionQuestion; end: string; stepId: string }) {
  // The command is given `select`, so pressing this again keeps the step selected. Without it, the
  // canvas would toggle the selection.
  const { current: tools } = useNodeTools()
  // Undefined if the question has no fields, and then the title stands alone. Otherwise a title
  // "Send" with a first field "To" of "team" gives "Send", a line break and "To: team".
  const [first] = question.fields
  return (
    <RegClickable
      as="button"
      regId={`workflows.question${end}`}
      surface="workflows"
      title="Show all of it"
      className={styles.question}
      onClick={() => tools.command(stepId, { select: true })}
    >
      <span dir="auto">
        {question.title}
        {first && `\n${first.label}: ${first.value}`}
      </span>
    </RegClickable>
  )
}

/**
 * Lets the user answer a decision with a branch of their own. The text stays local until it is
 * sent.
 */
function Override({ taskId, end }: { taskId: string; end: string }) {
  const { current: tools } = useNodeTools()
  const [branch, setBranch] = useState('')
  const send = () => {
    // An empty or blank field sends nothing. The answer is returned so that the button gets its
    // outcome, while the Enter key ignores it.
    if (branch.trim()) return tools.answer(taskId, 'override', branch.trim())
  }
  return (
    <span className={styles.buttons}>
      <RegField
        regId={`workflows.override-branch${end}`}
        surface="workflows"
        className={`field ${styles.override}`}
        placeholder="override branch…"
        value={branch}
        onChange={event => setBranch(event.target.value)}
        onKeyDown={event => {
          // There is no form around this field, so Enter has to be handled here. The canvas acts
          // on keys only if the node itself has the focus, so typing here doesn't select or open
          // the step.
          if (event.key === 'Enter') void send()
        }}
      />
      <RegButton
        regId={`workflows.ctrl-3${end}`}
        surface="workflows"
        label="Take this branch"
        className={`button small ${styles.send}`}
        onClick={send}
      >
        ↵
      </RegButton>
    </span>
  )
}
