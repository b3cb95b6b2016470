/*
 * Offers to stay in the current workspace or to create another one elsewhere and switch to it.
 * `goThere` runs the second path: it checks the name, has `create` ask for a folder and make the
 * workspace, then flushes the setup's progress and switches. A workspace that was created but not
 * opened is kept in state, so that a second press repeats only the switch.
 */
import { useState } from 'react'
import type { WorkspaceRegistryEntry } from '../../../../../contract/index.ts'
import { ErrorLine, messageOf, RegButton, RegField } from '../../../../shared/index.ts'
import { Group, Next, Step, Text } from '../Step.tsx'
import styles from './steps.module.css'

interface WorkspaceStepProps {
  /** Empty as long as it isn't known. */
  wsRoot: string
  onComplete(): void
  /** Called before the application restarts in the new workspace, to store that this step is done. */
  onFlushBeforeSwitch(): void
}

export function WorkspaceStep({ wsRoot, onComplete, onFlushBeforeSwitch }: WorkspaceStepProps) {
  const [newName, setNewName] = useState('')
  const [creating, setCreating] = useState(false)
  const [err, setErr] = useState('')
  /** A workspace that was created, but couldn't be opened yet. */
  const [waiting, setWaiting] = useState<WorkspaceRegistryEntry | null>(null)
  const name = newName.trim()
  // Holds only while the field still names the created workspace. After "Lab" was created but not
  // opened, "Lab " is trimmed and still matches, while "Lab2" asks for a folder and creates
  // another.
  const again = waiting !== null && waiting.name === name

  async function create(): Promise<WorkspaceRegistryEntry | null> {
    const parent = await window.tavik.workspaces.pickDirectory()
    // Null means that no folder was picked. `goThere` then stops quietly, with the button still
    // usable because `begin` hasn't run.
    if (parent === null) return null
    begin()
    const answer = await window.tavik.workspaces.create(parent, name)
    if (!answer.ok) throw new Error(answer.error)
    // Has to be kept before the switch is tried, or a retry would create the workspace a second
    // time.
    setWaiting(answer.entry)
    return answer.entry
  }

  async function goThere() {
    try {
      // Checked before the folder is asked for, so an empty or blank name opens no picker.
      if (!name) throw new Error('Name the new workspace first.')
      const entry = again ? waiting : await create()
      if (!entry) return
      // Needed for a retry, which passes by `create` and its own call of `begin`.
      begin()
      onFlushBeforeSwitch()
      const answer = await window.tavik.workspaces.switch(entry.id)
      if (!answer.ok) throw new Error(answer.error)
    } catch (error) {
      setErr(messageOf(error))
      // Only a failure frees the buttons again. After a successful switch they stay disabled until
      // the restart.
      setCreating(false)
      return { ok: false, error: messageOf(error) }
    }
  }

  function begin() {
    setCreating(true)
    setErr('')
  }

  return (
    <Step
      title="WORKSPACE ROOT"
      actions={
        <Next regId="onboarding.use-this-workspace" type="button" disabled={creating} onClick={onComplete}>
          USE THIS WORKSPACE →
        </Next>
      }
      after={
        <>
          <Group caption="OR CREATE A NEW WORKSPACE ELSEWHERE (APP WILL RELAUNCH)">
            <div className={styles.row}>
              <RegField
                regId="onboarding.workspace-name"
                surface="onboarding"
                label="Name of the new workspace"
                placeholder="workspace name"
                className="field"
                autoComplete="off"
                spellCheck={false}
                value={newName}
                onChange={event => setNewName(event.target.value)}
              />
              <RegButton
                regId="onboarding.ctrl"
                surface="onboarding"
                type="submit"
                className={`button ${styles.beside}`}
                disabled={creating}
                onClick={goThere}
              >
                {creating ? 'CREATING…' : again ? 'TRY AGAIN' : 'PICK LOCATION…'}
              </RegButton>
            </div>
          </Group>
          <ErrorLine>{err}</ErrorLine>
        </>
      }
    >
      <Text>
        All artifacts, memory, session logs, and agent outputs are stored here. You own this folder entirely —
        it is yours to back up, move, or destroy.
      </Text>
      <div className={styles.path}>{wsRoot || '…'}</div>
    </Step>
  )
}
