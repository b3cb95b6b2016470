/*
 * Draws one row of a module list and, while it is open, the answers of its run below. The parent
 * owns the open state: a press reports the wanted state through onOpen, and the row changes when
 * isOpen comes back.
 */
import type { ModuleStanding } from '../../../../../contract/index.ts'
import { isOpenAfterPress, RegButton, StateGlyph } from '../../../../shared/index.ts'
import { ExamAnswers } from './ExamAnswers.tsx'
import { lookOfModule } from './standing.ts'
import styles from './TeachView.module.css'

interface ModuleProps {
  /**
   * Just these fields are asked for, so that GraduatedDetail can pass the modules of a briefing
   * with titles added.
   */
  standing: Pick<ModuleStanding, 'order' | 'title' | 'phase' | 'runId'>
  isOpen: boolean
  onOpen(isOpen: boolean): void
}

/** A module with the agent's state in it. It can be opened to show the answers. */
export function Module({ standing, isOpen, onOpen }: ModuleProps) {
  const [glyph, word] = lookOfModule(standing.phase)
  const { order, title } = standing
  // A module that was declared not run has no answers to open, even if it has a run. Null disables
  // the button and leaves out aria-expanded.
  const runId = standing.phase?.kind === 'not-run' ? null : standing.runId
  return (
    <li>
      <RegButton
        regId={`teach.module.${order}`}
        surface="teach"
        className={styles.module}
        aria-expanded={runId ? isOpen : undefined}
        disabled={!runId}
        onClick={event => onOpen(isOpenAfterPress(isOpen, event))}
      >
        <StateGlyph state={glyph} />
        <span className="value">{order}</span>
        <span dir="auto">{title}</span>
        <span className={`caption ${styles.word}`} data-state={glyph}>
          {word}
        </span>
      </RegButton>
      {isOpen && runId && <ExamAnswers runId={runId} />}
    </li>
  )
}
