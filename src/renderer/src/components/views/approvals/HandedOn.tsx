/*
 * Starts from the beginning it is given and asks for the task's full input only when the user
 * unfolds it. An observer measures whether the text overflows its box, and that helps decide
 * whether the button is drawn.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { inputOf } from '../../../../../contract/tasks.ts'
import { ANYBODY, STRANGERS } from '../../../../../contract/workOf.ts'
import { ErrorLine, RegButton, useAction } from '../../../../shared/index.ts'
import { Markdown } from '../../../../shared/markdown/Markdown.tsx'
import styles from './Approvals.module.css'

/** The text that a step is going to work with. Only its beginning is shown, until the user wants to see all. */
export function HandedOn({ taskId, beginning }: { taskId: string; beginning: string }) {
  // Null means folded. An empty string would still count as open.
  const [whole, setWhole] = useState<string | null>(null)
  const [isCut, setCut] = useState(false)
  const text = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = text.current
    if (!element) return
    // Both heights are whole numbers, so one pixel of rounding is allowed: 121 in a box of 120
    // isn't cut, 122 is.
    const observer = new ResizeObserver(() => setCut(element.scrollHeight > element.clientHeight + 1))
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  const isOpen = whole !== null
  const toggling = useAction(async () => {
    // A task that isn't found leaves the text folded.
    const task = isOpen ? null : await window.tavik.tasks.get(taskId)
    setWhole(task && inputOf(task).trim())
  })
  // Unfolded text may no longer overflow, so being open must itself keep the button.
  const hasMore = isOpen || isCut || beginning.endsWith('…')
  return (
    <div className={`second ${styles.handedOn}`} data-cut={(hasMore && !isOpen) || undefined}>
      <div ref={text} className={styles.text} dir="auto" data-tvk-work-of={`${ANYBODY} ${STRANGERS}`}>
        <Markdown text={whole ?? beginning} />
      </div>
      {hasMore && (
        <RegButton
          regId={`approvals.input.${taskId}`}
          surface="approvals"
          className="button small"
          aria-expanded={isOpen}
          onClick={toggling.run}
        >
          {isOpen ? 'Show less' : 'Show all'}
        </RegButton>
      )}
      <ErrorLine>{toggling.error}</ErrorLine>
    </div>
  )
}
