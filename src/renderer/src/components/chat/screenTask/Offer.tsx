/*
 * Lets the user choose how closely to watch a proposed task, and start it. The choice isn't kept
 * here: it is written to the task in the conversation, comes back as a prop, and is read from
 * there at the start. The sentence under the buttons tells what the chosen mode means for this
 * task's effect and this platform.
 */
import type { CuMode, CuTaskProposal } from '../../../../../contract/index.ts'
import type { ProposedTask } from '../../../../shared/conversation/entry.ts'
import { RegButton } from '../../../../shared/index.ts'
import { isMac } from '../../../lib/platform.ts'
import styles from './CuTaskCard.module.css'
import { changeTask, startScreenTask } from './start.ts'

/** Only macOS tells whether a dialog is open. */
const ASKS_BEFORE = {
  mac: 'It asks before keys that close or delete, and while a dialog is open. Other clicks and typing go unasked, whatever they do.',
  others: 'It asks before keys that close or delete. Clicks and typing go unasked, whatever they do.',
}
/** In every mode, a task asks before it does more than it was declared for. */
const ONLY_READS = 'It asks before it clicks or types anything: this task should only read.'

/**
 * The order of these keys is the order of the buttons. An undeclared effect is treated like one
 * that changes things, so the promise to ask before each click is made for read-only tasks alone.
 */
const modesFor = ({ effect }: CuTaskProposal): Readonly<Record<CuMode, string>> => ({
  supervised: 'You approve every step, beside the application.',
  'semi-auto': effect === 'read-only' ? ONLY_READS : ASKS_BEFORE[isMac() ? 'mac' : 'others'],
  auto: effect === 'read-only' ? ONLY_READS : 'Clicks and typing go unasked, whatever they do.',
})

/** How closely the user wants to watch, and the start. */
export function Offer({ conversation, task }: { conversation: string; task: ProposedTask }) {
  // Must be the same default as the one used when the task is started, or the pressed button would
  // show another mode than the one sent.
  const { mode = 'supervised' } = task
  const told = modesFor(task.proposal)
  return (
    <div className={styles.offer}>
      <div className={styles.modes}>
        {(Object.keys(told) as CuMode[]).map(each => (
          <RegButton
            key={each}
            regId={`cuTask.mode.${task.proposal.id}.${each}`}
            surface="cuTask"
            className={styles.mode}
            aria-pressed={each === mode}
            onClick={() => changeTask(conversation, task, { mode: each })}
          >
            {each}
          </RegButton>
        ))}
      </div>
      <p className="second">{told[mode]}</p>
      <RegButton
        regId={`cuTask.approve-start.${task.proposal.id}`}
        surface="cuTask"
        className="button primary"
        onClick={() => startScreenTask(conversation, task)}
      >
        APPROVE & START
      </RegButton>
    </div>
  )
}
