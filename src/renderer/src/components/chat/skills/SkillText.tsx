import { STRANGERS } from '../../../../../contract/workOf.ts'
import styles from './SkillText.module.css'

interface SkillTextProps {
  text: string | undefined
  error: string | null
  /** How high it may be. */
  height: number
}

/** A skill's guidance as it stands in its file: a formatted text could hide something. */
export function SkillText({ text = 'loading…', error, height }: SkillTextProps) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a text that scrolls has to be reached by keyboard
    <pre className={styles.text} style={{ maxHeight: height }} tabIndex={0} data-tvk-work-of={STRANGERS}>
      {error ?? text}
    </pre>
  )
}
