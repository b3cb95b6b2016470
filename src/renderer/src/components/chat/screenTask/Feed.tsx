import { useLayoutEffect, useRef } from 'react'
import type { CuIterationFeed } from '../../../../../contract/index.ts'
import { StateGlyph } from '../../../../shared/icons.tsx'
import styles from './CuTaskCard.module.css'

const GLYPHS = {
  dispatched: 'done',
  done: 'done',
  refused: 'failed',
  error: 'failed',
  'not-done': 'failed',
} as const

/** What the task did, step by step, the newest in sight. */
export function Feed({ steps }: { steps: readonly CuIterationFeed[] }) {
  const list = useRef<HTMLOListElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each new step
  useLayoutEffect(() => {
    if (list.current) list.current.scrollTop = list.current.scrollHeight
  }, [steps])

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a list that scrolls has to be reached by keyboard
    <ol ref={list} className={`plain ${styles.feed}`} tabIndex={0}>
      {steps.map(({ iterationN, thumbB64, action, outcome, rationale }, index) => {
        const glyph = GLYPHS[outcome as keyof typeof GLYPHS]
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: several steps can belong to one iteration
          <li key={index} className={styles.step} data-outcome={outcome}>
            <span className="value">#{iterationN}</span>
            {thumbB64 ? (
              <img className={styles.thumb} src={`data:image/png;base64,${thumbB64}`} alt="" />
            ) : (
              <span className={styles.thumb} />
            )}
            {glyph ? <StateGlyph state={glyph} /> : <span />}
            <span className={`value cut ${styles.action}`}>{action?.type ?? outcome}</span>
            <span className={`second cut ${styles.rationale}`} title={rationale ?? undefined} dir="auto">
              {rationale}
            </span>
          </li>
        )
      })}
    </ol>
  )
}
