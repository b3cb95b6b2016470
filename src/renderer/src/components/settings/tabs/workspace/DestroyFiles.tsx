/*
 * Draws the last step before a workspace's files are deleted: what would be lost, a field for the
 * name, and a button that stays disabled until the two match. The typed text is sent along with
 * the id, so the main process receives it as well. After a success the form closes itself and
 * passes a message to its parent. After a failure it stays open, with the error below the field.
 */
import { useState } from 'react'
import type { WorkspaceInventory, WorkspaceRegistryEntry } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, RegField, useAction } from '../../../../../shared/index.ts'
import styles from './Workspace.module.css'

/** A workspace whose files are to be deleted, with what it has in it. */
export interface Doomed {
  readonly entry: WorkspaceRegistryEntry
  readonly inventory: WorkspaceInventory
}

interface DestroyFilesProps extends Doomed {
  onDone(message: string): Promise<void>
  onClose(): void
}

/**
 * A callback ref, which React calls with null when the field goes away. It stands outside the
 * component to be the same function at each render; a new one each time would be called again and
 * take the focus back while the user is elsewhere in the form.
 */
const focus = (field: HTMLInputElement | null) => field?.focus()

/** Deletes a workspace's files. To confirm that, the user has to type its name. */
export function DestroyFiles({ entry, inventory, onDone, onClose }: DestroyFilesProps) {
  const { id, name, root } = entry
  const { agents, conversations, messages, curricula, installedSkills, artifactFiles } = inventory
  // Compared with the name as it is, without trimming: for "Notes", neither "notes" nor "Notes "
  // enables the button.
  const [typed, setTyped] = useState('')
  const destroy = useAction(async () => {
    const answer = await window.tavik.workspaces.destroyFiles(id, typed)
    if (answer.ok) {
      // Closes first, since `onDone` can take a while: in the workspace tab it waits until the
      // registry has been read again.
      onClose()
      await onDone(`Destroyed files at ${answer.deletedRoot}.`)
    }
    return answer
  })
  return (
    <section className={`${styles.box} ${styles.doomed}`} aria-label="Destroy workspace files">
      <h4 className="caption">DESTROY WORKSPACE FILES — IRREVERSIBLE</h4>
      <p className="second">
        Workspace <strong>{name}</strong> at {root}
      </p>
      <p className="second">
        Will destroy: {agents} agents · {conversations} conversations ({messages} messages) · {curricula}{' '}
        curricula · {installedSkills} installed skills · {artifactFiles} artifact files, and all else in this
        folder, such as notes, meetings and files of your own
      </p>
      <RegField
        regId="settings.destroy-typed"
        ref={focus}
        surface="settings"
        label={`Type "${name}" to confirm`}
        className="field"
        placeholder={`type "${name}" to confirm`}
        value={typed}
        onChange={event => setTyped(event.target.value)}
      />
      <ErrorLine>{destroy.error}</ErrorLine>
      <div className={styles.buttons}>
        <RegButton
          regId="settings.cancel-3"
          surface="settings"
          className="button"
          disabled={destroy.underWay}
          onClick={onClose}
        >
          CANCEL
        </RegButton>
        <RegButton
          regId="settings.destroy-files-2"
          surface="settings"
          className="button destructive"
          disabled={typed !== name || destroy.underWay}
          onClick={() => destroy.run()}
        >
          DESTROY FILES
        </RegButton>
      </div>
    </section>
  )
}
