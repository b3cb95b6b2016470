/*
 * Holds the draft of a note until it is saved. Saving joins both fields into one text, writes it
 * to the vault, lets the parent react and then closes; a failure at the writing step keeps the
 * form and the draft.
 */
import { useContext, useState } from 'react'
import { isFailure, RegButton, RegField, useAction } from '../../../../shared/index.ts'
import { OperatorName } from '../../signIn/operatorName.ts'
import { ErrorLine } from '../ErrorLine.tsx'
import styles from './MemoryView.module.css'

interface ComposerProps {
  /** Where the note is filed; null is the vault that all share. */
  projectId: string | null
  onClose(): void
  /**
   * Awaited before the form closes.
   */
  onSaved(): unknown
}

export function Composer({ projectId, onClose, onSaved }: ComposerProps) {
  // Comes from the context and is handed over as the note's agentName.
  const agentName = useContext(OperatorName)
  const [title, setTitle] = useState('')
  const [body, setBody] = useState('')
  const { run, error, underWay } = useAction(async () => {
    // Empty parts are dropped before joining, so a title alone gives just the title, without a
    // trailing blank line.
    const text = [title, body]
      .map(part => part.trim())
      .filter(Boolean)
      .join('\n\n')
    // Spaces alone count as empty, too. Thrown inside the action, this appears as its error.
    if (!text) throw new Error('Write something first: this note is empty.')
    return window.tavik.memoryVault.writeManual({ text, agentName, projectId })
  })
  const save = async () => {
    const answer = await run()
    // The action hands a failure back as a value, so without this check the form would close and
    // the draft be lost.
    if (isFailure(answer)) return answer
    await onSaved()
    onClose()
  }

  return (
    <div className={styles.composer}>
      <RegField
        regId="app.note-title"
        surface="memory"
        className="field"
        placeholder="Title (optional)"
        value={title}
        onChange={event => setTitle(event.target.value)}
      />
      <RegField
        regId="app.note-body"
        surface="memory"
        multiline
        className="field"
        rows={5}
        autoFocus
        placeholder="What is worth remembering?"
        value={body}
        onChange={event => setBody(event.target.value)}
      />
      <ErrorLine>{error}</ErrorLine>
      <div className={styles.buttons}>
        <RegButton regId="app.note-cancel" surface="memory" className="button" onClick={onClose}>
          Cancel
        </RegButton>
        <RegButton
          regId="app.note-save"
          surface="memory"
          className="button primary"
          disabled={underWay}
          onClick={save}
        >
          Save
        </RegButton>
      </div>
    </div>
  )
}
