/*
 * Shows the form in which a new note is written, saved or discarded. Each keystroke goes to the
 * shared draft through changeDraft, so the text outlives the component; only the question whether
 * to discard is local state. The button and the keys both lead to save, which writes the note,
 * closes the form and then tells the view through onSaved.
 */
import { type KeyboardEvent, type RefObject, useContext, useState } from 'react'
import { ErrorLine, isFailure, RegButton, RegField, useAction } from '../../../../shared/index.ts'
import { isMac } from '../../../lib/platform.ts'
import { passFocus } from '../../controls/passFocus.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'
import { OperatorName } from '../../signIn/operatorName.ts'
import { changeDraft, type Draft, endDraft, isBlankDraft } from './drafts.ts'
import styles from './MemoryView.module.css'

/**
 * Also compared with the error below, so that this complaint disappears once something is written,
 * while other errors stay.
 */
const EMPTY = 'Write something first: this note is empty.'

interface ComposerProps {
  ref: RefObject<HTMLDivElement | null>
  draft: Draft
  onSaved(): unknown
}

export function NoteComposer({ ref: composer, draft, onSaved }: ComposerProps) {
  const { title, body, projectId, isChiefs } = draft
  const agentName = useContext(OperatorName)
  const [asking, setAsking] = useState(false)

  const { run, error, underWay } = useAction(async () => {
    // The title becomes the first paragraph: “Lamps” and “ Warm white. ” give “Lamps”, a blank
    // line and “Warm white.” Either part alone is enough, without a blank line around it.
    const text = [title, body]
      .map(part => part.trim())
      .filter(Boolean)
      .join('\n\n')
    if (!text) throw new Error(EMPTY)
    return window.tavik.memoryVault.writeManual({ text, agentName, projectId })
  })
  const close = () => {
    // Comes before endDraft, which takes the composer off the page together with the focused
    // element.
    passFocus('app.new-note', composer.current)
    endDraft()
  }
  const save = async () => {
    const answer = await run()
    if (isFailure(answer)) {
      passFocus('app.note-body', composer.current)
      // The draft is kept, so nothing written is lost, and the failure is returned for the caller
      // to report.
      return answer
    }
    // First of all, or a second press would save it once more while the notes are read again.
    close()
    await onSaved()
  }
  const saveByKey = (event: KeyboardEvent) => {
    // Holding the keys down repeats the event, which must not save again. Ctrl and Cmd both work
    // on every platform, whatever the button's title says.
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.repeat) return
    event.preventDefault()
    // The disabled button doesn't stop the keys, so they need this check of their own.
    if (!underWay) void save()
  }

  return (
    <div ref={composer} className={styles.composer}>
      <RegField
        regId="app.note-title"
        surface="memory"
        className="field"
        placeholder="Title (optional)"
        dir="auto"
        value={title}
        onChange={event => changeDraft({ title: event.target.value })}
        onKeyDown={saveByKey}
      />
      <RegField
        regId="app.note-body"
        surface="memory"
        multiline
        className="field"
        rows={5}
        // If the chief has opened this, or the user has only come back to the view, the focus stays where it is.
        autoFocus={!isChiefs && isBlankDraft(draft)}
        dir="auto"
        placeholder="What is worth remembering?"
        value={body}
        onChange={event => changeDraft({ body: event.target.value })}
        onKeyDown={saveByKey}
      />
      <p className="second">
        Kaelo finds notes when searching. What an agent must know belongs in its Knowledge.
      </p>
      <ErrorLine>{error === EMPTY && !isBlankDraft(draft) ? null : error}</ErrorLine>
      <div className={styles.buttons}>
        <RegButton
          regId="app.note-cancel"
          surface="memory"
          className="button"
          onClick={() => (isBlankDraft(draft) ? close() : setAsking(true))}
        >
          Cancel
        </RegButton>
        <RegButton
          regId="app.note-save"
          surface="memory"
          className="button primary"
          title={isMac() ? '⌘+Enter' : 'Ctrl+Enter'}
          disabled={underWay}
          onClick={save}
        >
          Save
        </RegButton>
      </div>
      <Confirmation
        open={asking}
        regId="app.note-discard"
        title="Discard this note?"
        action="Discard"
        onConfirm={close}
        onClose={() => setAsking(false)}
      >
        <strong>What you have written is lost.</strong>
      </Confirmation>
    </div>
  )
}
