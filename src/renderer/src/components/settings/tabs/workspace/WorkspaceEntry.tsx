/*
 * Draws one workspace of the registry, with the buttons to switch to it, forget it or destroy its
 * files. The active workspace gets none of these buttons. Switching and removing are put to the
 * user through `ask`, and the actual call is made in `carryOut`, after the user has agreed.
 * Destroying is handed to the parent instead, which opens a form of its own.
 */
import type { WorkspaceRegistryEntry } from '../../../../../../contract/index.ts'
import { ErrorLine, RegButton, useAction } from '../../../../../shared/index.ts'
import { when } from '../../../../lib/wording.ts'
import type { useQuestion } from './useQuestion.tsx'
import styles from './Workspace.module.css'

interface WorkspaceEntryProps {
  entry: WorkspaceRegistryEntry
  isActive: boolean
  ask: ReturnType<typeof useQuestion>[0]
  onDone(message: string): Promise<void>
  /**
   * Prepares the deletion but deletes nothing: the parent fetches the inventory and then shows the
   * form in which the name has to be typed.
   */
  onDestroy(): Promise<void>
}

export function WorkspaceEntry({ entry, isActive, ask, onDone, onDestroy }: WorkspaceEntryProps) {
  const { id, name, root, last_opened_at } = entry
  // `switch` is a reserved word and can't name a variable, hence `open`.
  const { remove, switch: open } = window.tavik.workspaces
  // Wrapped in an action so that a failure to get the inventory shows up below this entry; no form
  // is open yet that could show it.
  const destroy = useAction(onDestroy)

  const askToSwitch = () =>
    ask({
      title: `Switch to workspace "${name}"?`,
      text: (
        <>
          {root}
          <br />
          <strong>The app will RELAUNCH to complete the switch.</strong>
        </>
      ),
      action: 'Switch',
      // Returning the answer lets the question show why a switch failed. The message about the
      // relaunch is given only once the main process has agreed to it.
      carryOut: async () => {
        const answer = await open(id)
        if (answer.ok) await onDone('Relaunching…')
        return answer
      },
    })
  const askToRemove = () =>
    ask({
      title: `Remove "${name}" from the registry?`,
      text: (
        <>
          Files at {root} are <strong>NOT touched</strong> — this only forgets the entry.
        </>
      ),
      action: 'Remove',
      carryOut: async () => {
        const answer = await remove(id)
        // `filesLeftAt` is read from the answer after the check for `ok`, so the message names the
        // folder that the main process reports and not the `root` drawn here.
        if (answer.ok) await onDone(`Removed from registry. Files untouched at ${answer.filesLeftAt}.`)
        return answer
      },
    })

  return (
    <li className={styles.entry} data-active={isActive}>
      <div className={styles.name}>
        <h4 className="title">{name}</h4>
        {isActive && <span className="badge">ACTIVE</span>}
        <span className="value">
          {last_opened_at ? `last opened ${when(last_opened_at)}` : 'never opened'}
        </span>
      </div>
      <p className="value">{root}</p>
      {!isActive && (
        <div className={styles.buttons}>
          <RegButton
            regId={`settings.switch-relaunches.${id}`}
            surface="settings"
            className="button small"
            onClick={askToSwitch}
          >
            SWITCH (RELAUNCHES)
          </RegButton>
          <RegButton
            regId={`settings.remove-from-registry.${id}`}
            surface="settings"
            className="button small"
            onClick={askToRemove}
          >
            REMOVE FROM REGISTRY
          </RegButton>
          <RegButton
            regId={`settings.destroy-files.${id}`}
            surface="settings"
            className="button small destructive"
            onClick={() => destroy.run()}
          >
            DESTROY FILES…
          </RegButton>
        </div>
      )}
      <ErrorLine>{destroy.error}</ErrorLine>
    </li>
  )
}
