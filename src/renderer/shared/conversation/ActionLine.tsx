import { Icon, StateGlyph, type WorkState } from '../icons.tsx'
import styles from './Conversation.module.css'

interface ActionLineProps {
  id: string
  title: string | undefined
  /** Null while it has ended and nobody has said how. */
  state: WorkState | null
  detail?: string
  /** Its last step is the user's, whatever they do about it. */
  isLeft?: boolean
}

/** One thing that the chief has done, or is doing. */
export function ActionLine({ id, title = id, state, detail, isLeft }: ActionLineProps) {
  return (
    <p className={`caption ${styles.action}`} data-state={state} title={detail}>
      <Glyph state={state} />
      {title}
      {state === 'failed' && <span>– failed</span>}
      {state === 'cancelled' && <span>– stopped</span>}
      {isLeft && <span>– left to you</span>}
    </p>
  )
}

/** Done is what one expects: it steps back. */
function Glyph({ state }: Pick<ActionLineProps, 'state'>) {
  if (state === null) return <span className={styles.ended} />
  return state === 'done' ? <Icon name="check" size={12} /> : <StateGlyph state={state} />
}
