import { ANYBODY } from '../../../../contract/workOf.ts'
import styles from './InnerMonologue.module.css'
import { useMonologue } from './useMonologue.ts'

interface InnerMonologueProps {
  readonly activeTaskId: string | null
  /** Only Anthropic's models tell what they think. */
  readonly isAnthropicProvider: boolean
}

/** A strip at the foot of the view. It shows the thoughts of a model while that works. */
export function InnerMonologue({ activeTaskId, isAnthropicProvider }: InnerMonologueProps) {
  const { lines, phase } = useMonologue(isAnthropicProvider ? activeTaskId : null)
  if (phase === 'hidden') return null
  /** The colour of a line. The newest is the brightest. */
  const colour = (index: number) => {
    const age = lines.length > 1 ? index / (lines.length - 1) : 1
    return `rgb(200 215 235 / ${0.18 + 0.45 * age})`
  }
  return (
    <aside className={styles.strip} data-fading={phase === 'fading' || undefined}>
      <h3 className={`caption ${styles.caption}`}>
        <span className={styles.dot} />
        Inner monologue
      </h3>
      <div className={styles.window} data-tvk-work-of={ANYBODY}>
        <div>
          {lines.map(({ id, text }, index) => (
            <p key={id} style={{ color: colour(index) }} dir="auto">
              {text}
              {index === lines.length - 1 && <span className={styles.cursor}> ▮</span>}
            </p>
          ))}
        </div>
      </div>
    </aside>
  )
}
