/*
 * Shows the prompt of a media draft while it is being written, and then offers to generate from
 * it, refine it or discard it. The text and the streaming state come in through `output`, whereas
 * the three decisions go out through the optional handlers gathered in `on`, each wrapped in
 * `act`. The buttons wait until the stream has ended and there is text. Refining opens a field
 * whose text is kept under the task's id, while the open state lives in this component.
 */
import { type KeyboardEvent, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { isOpenAfterPress, RegButton, RegField } from '../../../../shared/index.ts'
import { createDrafts } from '../../../lib/value.ts'
import { LiveText } from './LiveText.tsx'
import type { Output } from './OutputSection.tsx'
import type { Act, TaskDetailProps } from './props.ts'
import { Section } from './Section.tsx'
import styles from './TaskDetailPanel.module.css'

const useRefinement = createDrafts()

type DraftSectionProps = Pick<TaskDetailProps, 'onDraftGenerate' | 'onDraftRefine' | 'onDraftCancel'> & {
  readonly task: Task
  readonly output: Output
  readonly act: Act
}

/** The prompt for media. The user approves it, has it written again or discards it. */
export function DraftSection({ task, output, act, ...on }: DraftSectionProps) {
  const { liveText, isStreaming } = output
  const [refining, setRefining] = useState(false)
  const [refinement, setRefinement] = useRefinement(task.id)

  // Escape closes the field and leaves its text alone; the second check then ends the call, since
  // the key isn't Enter. Enter with a blank text does nothing, so the field stays open and no
  // refinement is asked for.
  function handleKey(event: KeyboardEvent) {
    if (event.key === 'Escape') {
      event.preventDefault()
      setRefining(false)
    }
    if (event.key !== 'Enter' || !refinement.trim()) return
    // `refinement` is a constant of this render. The handler therefore gets the typed text, such
    // as "darker" for " darker ", even if it runs after the field has been emptied below.
    act(() => on.onDraftRefine?.(task, refinement.trim()))
    setRefinement('')
    setRefining(false)
  }

  return (
    <Section
      title="◈ Draft prompt"
      colour="#a855f7"
      mark={<span className="badge">{task.meta.outputType?.toUpperCase()}</span>}
    >
      <LiveText isStreaming={isStreaming}>
        <p className={styles.prompt} dir="auto" data-live={isStreaming || undefined}>
          {liveText || (isStreaming ? '' : 'Drafting prompt...')}
        </p>
      </LiveText>
      {refining && (
        <div className={styles.refinement}>
          <RegField
            regId="taskDetail.describe-how-to-refine-the-prompt"
            surface="taskDetail"
            className="field"
            placeholder="Describe how to refine the prompt..."
            autoFocus
            value={refinement}
            onChange={event => setRefinement(event.target.value)}
            onKeyDown={handleKey}
          />
          <p className="value">ENTER to refine · ESC to cancel</p>
        </div>
      )}
      {!isStreaming && liveText && (
        <div className={styles.choices}>
          <RegButton
            regId="taskDetail.generate"
            surface="taskDetail"
            className={`button ${styles.generate}`}
            onClick={() => act(() => on.onDraftGenerate?.(task))}
          >
            ▶ GENERATE
          </RegButton>
          <RegButton
            regId="taskDetail.refine"
            surface="taskDetail"
            className={`button ${styles.opener}`}
            aria-expanded={refining}
            onClick={event => {
              // The new state is worked out from the present one and the press itself. The text is
              // emptied on each press, whether that opens or closes the field, so an earlier
              // wording doesn't come back with it.
              setRefining(isOpenAfterPress(refining, event))
              setRefinement('')
            }}
          >
            ✎ REFINE
          </RegButton>
          <RegButton
            regId="taskDetail.ctrl"
            surface="taskDetail"
            label="Discard the draft"
            className="button"
            onClick={() => act(() => on.onDraftCancel?.(task))}
          >
            ✕
          </RegButton>
        </div>
      )}
    </Section>
  )
}
