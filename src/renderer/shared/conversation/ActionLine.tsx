import type { ActionEnding, ChiefActionRecord } from '../../../contract/index.ts'
import { Icon, StateGlyph, type WorkState } from '../icons.tsx'
import styles from './Conversation.module.css'

interface ActionLineProps {
  id: string
  title: string | undefined
  /** Null if it has ended and nobody knows how yet. */
  state: WorkState | null
  detail?: string
  ending?: ActionEnding
  /** What it has looked for on the web. */
  sought?: string
}

/** What is said behind an action. Nothing if it is simply done, or has opened something, which the user sees. */
const HOW_IT_ENDED: Partial<Record<ActionEnding, string>> = {
  started: 'started',
  handoff: 'left to you',
  failed: 'failed',
  stopped: 'stopped',
  interrupted: 'interrupted, may be done',
  error: 'failed',
}

/** What was done, as the user reads and hears it. */
export function deedInWords({
  deed,
  ending = 'done',
  reason,
}: Pick<ChiefActionRecord, 'deed' | 'ending' | 'reason'>): string {
  const how = HOW_IT_ENDED[ending]
  return [deed, reason ? `${how}: ${reason}` : how].filter(Boolean).join(' – ')
}

/** One thing that the chief is doing, or has read or opened. */
export function ActionLine({ id, title = id, state, detail, ending, sought }: ActionLineProps) {
  const how = ending && HOW_IT_ENDED[ending]
  return (
    <p className={`caption ${styles.action}`} data-state={state} title={detail}>
      <Glyph state={state} />
      {title}
      {how && <span>– {how}</span>}
      {sought && (
        <span className={styles.sought} dir="auto">
          {sought}
        </span>
      )}
    </p>
  )
}

/** The sign of an action's state. That of success is small, since success is what one expects. */
export function Glyph({ state }: Pick<ActionLineProps, 'state'>) {
  if (state === null) return <span className={styles.ended} />
  return state === 'done' ? <Icon name="check" size={12} /> : <StateGlyph state={state} />
}

export function stateOfAction({
  status,
  ending,
}: Pick<ChiefActionRecord, 'status' | 'ending'>): WorkState | null {
  if (ending === 'handoff') return null
  if (status === 'done') return 'done'
  return ending === 'stopped' ? 'cancelled' : 'failed'
}
