/*
 * Takes a name from the user and has an empty workflow created from it. The text lives in a value
 * outside the component, so it outlasts the form. The submit event and the Create button start the
 * same action, which checks the name, stores the workflow, clears the text and only then hands the
 * new workflow to the parent.
 */
import type { Workflow } from '../../../../../contract/index.ts'
import { ErrorLine } from '../../../../shared/ErrorLine.tsx'
import { RegField, useAction } from '../../../../shared/index.ts'
import { createValue } from '../../../lib/value.ts'
import { Btn } from './form/Btn.tsx'
import styles from './NewWorkflow.module.css'

/** The name as it was typed. It is kept while the form is closed, since the user may only look something up. */
const typed = createValue('')

interface NewWorkflowProps {
  onCreated(workflow: Workflow): void
  onClose(): void
}

/** The form for an empty workflow. */
export function NewWorkflow({ onCreated, onClose }: NewWorkflowProps) {
  const name = typed.useValue()
  const { run, error, underWay } = useAction(async () => {
    // A name of nothing but spaces ends here, before the workflow is created. Otherwise the ends
    // are trimmed, so "  Report " is stored as "Report".
    if (!name.trim()) return { ok: false, error: 'The workflow needs a name.' } as const
    const workflow = await window.tavik.workflows.create({ name: name.trim(), description: '' })
    if (!workflow) return { ok: false, error: 'The workflow could not be stored. Try again.' } as const
    // Cleared only once the workflow is stored, so that after a failure the name is still there
    // for another try.
    typed.set('')
    onCreated(workflow)
    return { ok: true } as const
  })
  return (
    <form
      className={styles.form}
      onSubmit={event => {
        // Without this, the browser would send the form itself and load the page again.
        event.preventDefault()
        // The button is disabled during a run, but the form has its own submit event, which must
        // not create a second workflow.
        if (!underWay) void run()
      }}
    >
      <RegField
        regId="workflows.workflow-name"
        surface="workflows"
        className="field small"
        placeholder="Workflow name"
        maxLength={200}
        autoFocus
        value={name}
        onChange={event => typed.set(event.target.value)}
        onKeyDown={event => {
          // Escape leaves the typed name in place for the next time, while Cancel below throws it
          // away.
          if (event.key === 'Escape') onClose()
        }}
      />
      <ErrorLine>{error}</ErrorLine>
      <div className={styles.buttons}>
        <Btn regId="workflows.create" disabled={underWay} onClick={run}>
          Create
        </Btn>
        <Btn
          regId="workflows.create-cancel"
          variant="ghost"
          onClick={() => {
            typed.set('')
            onClose()
          }}
        >
          Cancel
        </Btn>
      </div>
    </form>
  )
}
