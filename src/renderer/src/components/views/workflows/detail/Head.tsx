/*
 * Draws the head of an open workflow: its title, which turns into a field when clicked, its
 * description, the count of its steps, and the buttons to enhance and delete it. Renaming,
 * enhancing and the question before a deletion each run as an action of their own, and one error
 * line shows the first of their errors. Deleting takes two stages: the workflows that start this
 * one are fetched, and only then does the dialog open that names them.
 */
import { useState } from 'react'
import type { Workflow } from '../../../../../../contract/index.ts'
import { workflowTitle } from '../../../../../../contract/naming.ts'
import { ANYBODY } from '../../../../../../contract/workOf.ts'
import { ErrorLine } from '../../../../../shared/ErrorLine.tsx'
import { Icon } from '../../../../../shared/icons.tsx'
import { RegButton, RegField, useAction } from '../../../../../shared/index.ts'
import { counted, quoted } from '../../../../lib/wording.ts'
import { Confirmation } from '../../../layers/Confirmation.tsx'
import { Btn } from '../form/Btn.tsx'
import styles from './WorkflowDetail.module.css'

interface HeadProps {
  workflow: Workflow
  /**
   * The number of steps, not the steps themselves.
   */
  steps: number
  isRunning: boolean
  onUpdated(workflow: Workflow): void
  onDeleted(): void
  onEnhance(seed: string): void
}

export function Head({ workflow, steps, isRunning, onUpdated, onDeleted, onEnhance }: HeadProps) {
  const title = workflowTitle(workflow)
  const [renaming, setRenaming] = useState(false)
  /** The workflows that start this one, while the user is asked whether to delete it. */
  const [starting, setStarting] = useState<readonly string[] | null>(null)
  // The answer also opens the dialog, which shows whenever the list isn't null. An empty list
  // therefore opens it too, just without the sentence about other workflows.
  const asking = useAction(async () => setStarting(await window.tavik.workflows.listNeeding(workflow.id)))
  const rename = useAction(async (name: string) => {
    // An empty or unchanged name is not stored. The field just closes, and the old title shows
    // again.
    if (name && name !== title) {
      const stored = await window.tavik.workflows.update(workflow.id, { name })
      // Returning here skips setRenaming, so the field stays open with what was typed, and the
      // user can try again.
      if (!stored) return { ok: false, error: 'The name could not be stored. Try again.' } as const
      onUpdated(stored)
    }
    setRenaming(false)
    return { ok: true } as const
  })
  const enhancing = useAction(async () => {
    const seed = await window.tavik.workflows.serializeWorkflowSeed(workflow.id)
    // Anything but a string is not a seed. It is returned as the action's own result, and
    // onEnhance isn't called.
    if (typeof seed !== 'string') return seed
    onEnhance(seed)
    return { ok: true } as const
  })
  return (
    <>
      <header className="head-row" data-tvk-work-of={workflow.study ? ANYBODY : undefined}>
        <h2 className="title cut">
          {renaming ? (
            <Rename name={title} onSave={rename.run} onClose={() => setRenaming(false)} />
          ) : (
            <RegButton
              regId="workflows.click-to-rename"
              surface="workflows"
              className={styles.name}
              title="Click to rename"
              onClick={() => setRenaming(true)}
            >
              <span className="cut" dir="auto">
                {title}
              </span>
              <Icon name="pencil" size={16} />
            </RegButton>
          )}
        </h2>
        <span className="second cut" dir="auto">
          {workflow.description}
        </span>
        <span className={`value push ${styles.steps}`}>{counted(steps, 'step')}</span>
        <Btn regId="workflows.enhance" variant="ghost" disabled={enhancing.underWay} onClick={enhancing.run}>
          Enhance <Icon name="wand" size={16} />
        </Btn>
        <Btn regId="workflows.delete-3" variant="danger" onClick={asking.run}>
          Delete
        </Btn>
      </header>
      <ErrorLine className={styles.error}>{rename.error ?? enhancing.error ?? asking.error}</ErrorLine>
      <Confirmation
        open={starting !== null}
        regId="workflows.delete-3"
        title={`Delete workflow "${title}"?`}
        action="Delete"
        onConfirm={async () => {
          // The parent hears of the deletion only once it has succeeded; otherwise the dialog gets
          // the failure as its result.
          if (!(await window.tavik.workflows.delete(workflow.id))) return NOT_DELETED
          onDeleted()
        }}
        onClose={() => setStarting(null)}
      >
        {isRunning && 'It is running: that is cancelled. '}
        {starting?.length
          ? `It is started by ${quoted(starting)}: choose there what is to start instead. `
          : ''}
        <strong>This cannot be undone.</strong>
      </Confirmation>
    </>
  )
}

const NOT_DELETED = { ok: false, error: 'The workflow could not be deleted. Try again.' }

/**
 * The result of onSave is ignored here. The parent closes the field itself, and only when nothing
 * went wrong.
 */
interface RenameProps {
  name: string
  onSave(name: string): unknown
  onClose(): void
}

/** The field for a new name. Enter saves it, and so does leaving the field; Escape doesn't. */
function Rename({ name, onSave, onClose }: RenameProps) {
  // The name is only the initial value, so a title that changes meanwhile doesn't overwrite what
  // is being typed.
  const [typed, setTyped] = useState(name)
  // Trimmed first, so a name of nothing but spaces arrives empty and counts as no change.
  const save = () => onSave(typed.trim())
  return (
    <form
      className={styles.name}
      onSubmit={event => {
        // Without this, the browser would submit the form itself and load the page anew.
        event.preventDefault()
        void save()
      }}
      onBlur={event => {
        // In React, blur also bubbles up from the field and the button. Moving from one to the
        // other stays within the form and saves nothing; the button's own click does that. If the
        // focus goes to no element, relatedTarget is null, which the form doesn't contain, so the
        // name is saved.
        if (!event.currentTarget.contains(event.relatedTarget)) void save()
      }}
    >
      <RegField
        regId="workflows.rename-value"
        surface="workflows"
        label="Name of the workflow"
        className={`field small ${styles.rename}`}
        autoFocus
        value={typed}
        onChange={event => setTyped(event.target.value)}
        onKeyDown={event => {
          // Closes the field without calling save; what was typed is dropped with the component's
          // state.
          if (event.key === 'Escape') onClose()
        }}
      />
      <RegButton
        regId="workflows.rename-save"
        surface="workflows"
        label="Save the name"
        className="icon-button"
        onClick={save}
      >
        <Icon name="check" size={16} />
      </RegButton>
    </form>
  )
}
