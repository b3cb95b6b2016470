import { deedInWords, Glyph, stateOfAction } from './ActionLine.tsx'
import styles from './Conversation.module.css'
import type { Said } from './entry.ts'

/** What was done in a turn, or that nothing was: below the reply, which may say anything. */
export function Deeds({ actions = [], undone }: Pick<Said, 'actions' | 'undone'>) {
  return (
    <>
      {actions.map((action, index) => {
        const state = stateOfAction(action)
        return (
          action.deed && (
            // biome-ignore lint/suspicious/noArrayIndexKey: actions only follow each other
            <div key={index} className={`second ${styles.below}`} data-state={state} title={action.message}>
              <Glyph state={state} />
              {action.whole ? (
                <details className={styles.whole}>
                  <summary dir="auto">{deedInWords(action)}</summary>
                  <span dir="auto">{action.whole}</span>
                </details>
              ) : (
                <span dir="auto">{deedInWords(action)}</span>
              )}
            </div>
          )
        )
      })}
      {undone && (
        <p className={`second ${styles.below}`}>
          <Glyph state={null} />
          <span>{undone}</span>
        </p>
      )}
    </>
  )
}
